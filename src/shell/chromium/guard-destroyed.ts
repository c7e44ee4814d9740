/** Members that Electron keeps on the JavaScript side, so that they still work on a destroyed object. */
const SURVIVING = new Set<string | symbol>(['id', 'isDestroyed', 'on', 'removeListener'])

/** Makes a page or window throw once it has been destroyed, as Electron's do. */
export function guardDestroyed<Target extends { isDestroyed(): boolean }>(target: Target): Target {
  const check = () => {
    if (target.isDestroyed()) throw new TypeError('Object has been destroyed')
  }
  const guarded = {}
  for (const [name, value] of Object.entries(target)) {
    const method = (...values: unknown[]) => {
      check()
      return (value as (...values: unknown[]) => unknown)(...values)
    }
    const get = () => {
      check()
      return value
    }
    const access = SURVIVING.has(name) ? { value } : typeof value === 'function' ? { value: method } : { get }
    Object.defineProperty(guarded, name, { ...access, configurable: true })
  }
  return guarded as Target
}
