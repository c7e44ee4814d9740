import type { VideoJobSnapshot, VideoProjectSummary, VideoRenderPiece } from '../video.js'
import { event, notice, type PageSide, taskRequest } from './operations.js'

const webApp = ['webApp'] as const

/** The operations that the shop's web page may call. The page is remote: it has access to nothing else. */
export const wrenfieldDesktop = {
  openAde: notice<[]>({ from: webApp }),
  reportPath: notice<[report: { path: string }]>({ from: webApp }),
  listProjects: taskRequest<[], VideoProjectSummary[]>(webApp),
  getProject: taskRequest<[id: string], VideoProjectSummary>(webApp),
  listJobs: taskRequest<[], VideoJobSnapshot[]>(webApp),
  render: taskRequest<[id: string, preset: 'preview' | 'final'], VideoJobSnapshot>(webApp),
  cancel: taskRequest<[jobId: string], VideoJobSnapshot>(webApp),
  /** Returns one chunk; the preload joins them for the page. */
  readRender: taskRequest<[id: string, file: string, start: number], VideoRenderPiece>(webApp),
  /** A value that isn't a list counts as no arguments. */
  compose: taskRequest<[id: string, args: string[]], VideoProjectSummary>(webApp),
  onProgress: event<VideoJobSnapshot>(),
}

type Side = PageSide<typeof wrenfieldDesktop>
/** The object by which the web app detects that it runs inside the desktop app. */
export interface DesktopMarker {
  /** The version of this contract. */
  readonly bridge: 3
  readonly openAde: Side['openAde']
  readonly video: Omit<Side, 'openAde' | 'reportPath' | 'readRender'> & {
    readRender(id: string, file: string): Promise<Uint8Array>
  }
}
