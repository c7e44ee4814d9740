/** Rewrites the JSON of each event in a stream of server-sent events. Chunks may end anywhere. */
export function createSseFilter(rewrite: (message: unknown) => unknown) {
  let partial = ''
  let lines: string[] = []

  const isData = (line: string) => line.startsWith('data:')

  function takeEvent() {
    const event = lines
    lines = []
    const values = event.filter(isData).map((line) => line.replace(/^data: ?/, ''))
    let data: string[]
    try {
      data = [JSON.stringify(rewrite(JSON.parse(values.join('\n'))))]
    } catch {
      data = values
    }
    const kept = event.flatMap((line) => (isData(line) ? data.splice(0, 1).map((value) => `data: ${value}`) : line))
    return kept.map((line) => `${line}\n`).join('')
  }

  function takeLine(raw: string) {
    const line = raw.replace(/\r$/, '')
    if (!line) return `${takeEvent()}\n`
    lines.push(line)
    return ''
  }

  return {
    /** Returns the events that this chunk completes. */
    push(chunk: string) {
      const whole = chunk.split('\n')
      whole[0] = partial + whole[0]
      partial = whole.pop()!
      return whole.map(takeLine).join('')
    },
    end: () => (partial ? takeLine(partial) : '') + takeEvent(),
  }
}
