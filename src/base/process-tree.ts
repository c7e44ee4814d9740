/**
 * The guardian process receives these functions as source text (see guardian.ts), since it must work from sources, from
 * a build and from inside an archive. So they use only each other and Node's own modules, loaded inside the functions.
 */
interface ProcessRecord {
  pid: number
  parent: number
  group: number
  /** Distinguishes a process from a later one with the same id. */
  started: string
}

/** Reads lines of process id, parent id and start time in milliseconds. Windows has no groups. */
export function parseWindowsProcesses(text: string): ProcessRecord[] {
  const rows = [...text.matchAll(/^([1-9]\d*) (\d+) (\d+)\s*$/gm)].map((row) => row.slice(1).map(Number))
  const starts = new Map(rows.map(([pid, , started]) => [pid, started!]))
  return rows.map(([pid, parent, started]) => ({
    pid: pid!,
    // A process keeps the id of a parent that has ended, and a later process may get that id.
    parent: (starts.get(parent) ?? 0) > started! ? 0 : parent!,
    group: 0,
    started: String(started),
  }))
}

/** On Windows this takes about a second, so there only the guardian calls it. */
export function listProcesses(): ProcessRecord[] {
  if (process.platform === 'win32') {
    const { spawnSync } = process.getBuiltinModule('node:child_process')
    const script = `Get-CimInstance Win32_Process | Where-Object CreationDate | ForEach-Object { '{0} {1} {2}' -f $_.ProcessId, $_.ParentProcessId, ([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds() }`
    const program = `${process.env.SystemRoot}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`
    const options = { encoding: 'utf8', windowsHide: true, timeout: 15_000 } as const
    return parseWindowsProcesses(
      spawnSync(program, ['-NoProfile', '-NonInteractive', '-Command', script], options).stdout ?? '',
    )
  }
  if (process.platform === 'linux') {
    const { readdirSync, readFileSync } = process.getBuiltinModule('node:fs')
    return readdirSync('/proc').flatMap((name) => {
      if (!/^\d+$/.test(name)) return []
      try {
        // The name in brackets may contain anything; the numbers follow its last bracket.
        const fields = readFileSync(`/proc/${name}/stat`, 'utf8').split(') ').at(-1)!.split(' ')
        if (fields[0] === 'Z') return []
        return { pid: Number(name), parent: Number(fields[1]), group: Number(fields[2]), started: fields[19]! }
      } catch {
        return [] // It has ended meanwhile.
      }
    })
  }
  const { spawnSync } = process.getBuiltinModule('node:child_process')
  const { stdout } = spawnSync('/bin/ps', ['-A', '-o', 'pid=,ppid=,pgid=,stat=,lstart='], { encoding: 'utf8' })
  return (stdout ?? '').split('\n').flatMap((line) => {
    const [pid, parent, group, state, ...started] = line.trim().split(/\s+/)
    if (!pid || state?.startsWith('Z')) return []
    return { pid: Number(pid), parent: Number(parent), group: Number(group), started: started.join(' ') }
  })
}

/** The leaders and all running processes that they have started, also those in other process groups. */
export function processTreeOf(leaders: readonly number[], processes = listProcesses()): ProcessRecord[] {
  const tree = new Set(processes.filter(({ pid, group }) => leaders.includes(pid) || leaders.includes(group)))
  for (let size = -1; size !== tree.size; ) {
    size = tree.size
    const known = new Set([...tree].flatMap(({ pid, group }) => (pid === group ? [pid, -group] : [pid])))
    for (const one of processes) if (known.has(one.parent) || known.has(-one.group)) tree.add(one)
  }
  return [...tree]
}

/** Those that are still running. */
export function stillRunning(tree: readonly ProcessRecord[]): ProcessRecord[] {
  if (tree.length === 0) return []
  const living = new Set(listProcesses().map(({ pid, started }) => `${pid} ${started}`))
  return tree.filter(({ pid, started }) => living.has(`${pid} ${started}`))
}

/** Kills those that are still running. */
export function killProcesses(tree: readonly ProcessRecord[]) {
  for (const { pid } of stillRunning(tree)) {
    try {
      process.kill(pid, 'SIGKILL')
    } catch {
      // It has ended meanwhile.
    }
  }
}
