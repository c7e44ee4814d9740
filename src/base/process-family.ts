/**
 * The guardian process gets these functions as text (see guardian.ts), since it must work from sources, from a build and
 * from inside an archive alike. So they use nothing but each other and Node's own modules, asked for where needed.
 */
interface ProcessRecord {
  pid: number
  parent: number
  group: number
  /** Tells a process from a later one with the same number. */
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

/** On Windows this takes about a second, so there it is work for the guardian. */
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
        // The name in brackets may hold anything; the numbers follow its last bracket.
        const fields = readFileSync(`/proc/${name}/stat`, 'utf8').split(') ').at(-1)!.split(' ')
        if (fields[0] === 'Z') return []
        return { pid: Number(name), parent: Number(fields[1]), group: Number(fields[2]), started: fields[19]! }
      } catch {
        return [] // It has ended meanwhile.
      }
    })
  }
  const { spawnSync } = process.getBuiltinModule('node:child_process')
  const { stdout } = spawnSync('/bin/ps', ['-A', '-o', 'pid=,ppid=,pgid=,lstart='], { encoding: 'utf8' })
  return (stdout ?? '').split('\n').flatMap((line) => {
    const [pid, parent, group, ...started] = line.trim().split(/\s+/)
    return pid ? { pid: Number(pid), parent: Number(parent), group: Number(group), started: started.join(' ') } : []
  })
}

/** All living processes that the leaders have started, also those that made groups of their own. */
export function familyOf(leaders: readonly number[], processes = listProcesses()): ProcessRecord[] {
  const family = new Set(processes.filter(({ pid, group }) => leaders.includes(pid) || leaders.includes(group)))
  for (let size = -1; size !== family.size; ) {
    size = family.size
    const known = new Set([...family].flatMap(({ pid, group }) => (pid === group ? [pid, -group] : [pid])))
    for (const one of processes) if (known.has(one.parent) || known.has(-one.group)) family.add(one)
  }
  return [...family]
}

/** Those that still run. */
export function livingOf(family: readonly ProcessRecord[]): ProcessRecord[] {
  if (family.length === 0) return []
  const living = new Set(listProcesses().map(({ pid, started }) => `${pid} ${started}`))
  return family.filter(({ pid, started }) => living.has(`${pid} ${started}`))
}

/** Kills what is left of a family. */
export function killFamily(family: readonly ProcessRecord[]) {
  for (const { pid } of livingOf(family)) {
    try {
      process.kill(pid, 'SIGKILL')
    } catch {
      // It has ended meanwhile.
    }
  }
}
