/** Plays synthesised speech. A page has one playback at a time. */

let current: { source: AudioBufferSourceNode; finish(): void } | null = null

export const isPlaying = () => current !== null

export function stop(): void {
  current?.source.stop()
  current?.finish()
}

/** Plays mono samples in place of any earlier playback; resolves when they end or are stopped. */
export function play(samples: Float32Array, sampleRate: number): Promise<void> {
  stop()
  if (!samples.length) return Promise.resolve()
  const context = new AudioContext()
  const source = context.createBufferSource()
  const buffer = context.createBuffer(1, samples.length, sampleRate)
  buffer.getChannelData(0).set(samples)
  source.buffer = buffer
  source.connect(context.destination)
  return new Promise((resolve) => {
    const finish = () => {
      source.onended = null
      current = null
      void context.close()
      resolve()
    }
    source.onended = finish
    current = { source, finish }
    source.start()
  })
}
