import { isRecord } from '../shared/read-value.js'

type Fields = Record<string, unknown>

/** What `set` takes: some fields, and of a record some of its fields. A field named with `undefined` is cleared. */
export type Patch<State> = {
  [Field in keyof State]?: State[Field] extends infer Value
    ? Value extends unknown[]
      ? Value
      : Value extends object
        ? Partial<Value>
        : Value
    : never
}

/** Holds the record that a task's pages draw from. Every change makes a new snapshot; old ones stay as they are. */
export function createAppState<State extends object>(initial: State, onChange: (state: State) => void) {
  let current: State = { ...initial }
  return {
    get: () => current,
    set(patch: Patch<State>) {
      const next = { ...current } as Fields
      for (const [field, value] of Object.entries(patch)) {
        const old = next[field]
        next[field] = isRecord(value) && isRecord(old) ? { ...old, ...value } : value
      }
      current = next as State
      onChange(current)
    },
  }
}
