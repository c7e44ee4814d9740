/**
 * Returns a test that is true when its values differ from those of the call before. The first call is compared with
 * `start`; without it, it always counts as a change.
 */
export function changeDetector(...start: unknown[]) {
  let last = start.length ? JSON.stringify(start) : undefined
  return (...values: unknown[]): boolean => {
    const signature = JSON.stringify(values)
    const changed = signature !== last
    last = signature
    return changed
  }
}
