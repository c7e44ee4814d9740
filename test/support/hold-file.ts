import { chmodSync } from 'node:fs'
import { onTestFinished, vi } from 'vitest'

/** Holds a file as other programs do on Windows, until the app waits for it. Returns how often the app has waited. */
export function holdFile(path: string) {
  // The superuser may read everything.
  const asUser = (id: number) => process.getuid?.() === 0 && process.seteuid?.(id)
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  const wait = vi.spyOn(Atomics, 'wait').mockImplementation(() => {
    asUser(0)
    chmodSync(path, 0o600)
    return 'timed-out'
  })
  onTestFinished(() => {
    asUser(0)
    platform.mockRestore()
    wait.mockRestore()
  })
  chmodSync(path, 0)
  asUser(65_534)
  return () => wait.mock.calls.length
}
