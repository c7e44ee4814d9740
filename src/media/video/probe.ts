/*
 * Asks ffprobe for a media file's facts as JSON and turns them into one Korean line. Fields may be
 * missing, so a file without a duration or a video stream still gets its line.
 */
import type { ReadyEngine } from './engine.js'
import { run } from './run.js'

type Turn = { rotation?: number }
export interface Probe {
  format?: { duration?: string; size?: string }
  streams?: { codec_type?: string; width?: number; height?: number; r_frame_rate?: string; side_data_list?: Turn[] }[]
}

export async function probe({ ffprobe }: ReadyEngine, file: string): Promise<Probe> {
  const values = ['-v', 'error', '-print_format', 'json', '-show_format', '-show_streams', file]
  return JSON.parse((await run(ffprobe, values, { timeout: 30_000 })).stdout)
}

/** One line about an imported file. */
export function describeProbe(rel: string, { format, streams = [] }: Probe) {
  const video = streams.find((stream) => stream.codec_type === 'video')
  const hasSound = streams.some((stream) => stream.codec_type === 'audio')
  const seconds = Number(format?.duration)
  const [frames = 0, per = 1] = (video?.r_frame_rate ?? '0/1').split('/').map(Number)
  // A rate comes as a fraction: 30000/1001 gives 29.97, and 0/0 gives 0 instead of NaN.
  const fps = per ? Math.round((frames / per) * 100) / 100 : 0
  const length = Number.isFinite(seconds) ? `${seconds.toFixed(1)}초 ` : ''
  // A quarter turn such as -90 leaves a remainder and swaps the sides; 180 leaves 0 and keeps
  // them.
  const isTurned = video?.side_data_list?.some(({ rotation = 0 }) => rotation % 180)
  const sides = isTurned ? [video?.height, video?.width] : [video?.width, video?.height]
  const size = video ? `${sides.join('×')} ${fps}fps` : '그림'
  return `${rel} — ${length}${size} ${hasSound ? '소리 있음' : '소리 없음'}`
}
