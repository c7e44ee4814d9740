export type Random = ReturnType<typeof createRandom>

/** Numbers that look random and are the same for the same seed, so that every start shows the same shop. */
export function createRandom(seed: string) {
  let state = 2166136261
  for (const character of seed) state = Math.imul(state ^ character.codePointAt(0)!, 16777619)

  const next = () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
  const between = (low: number, high: number) => low + next() * (high - low)

  return {
    next,
    between,
    integer: (low: number, high: number) => Math.floor(between(low, high + 1)),
    chance: (share: number) => next() < share,
    pick: <T>(list: readonly T[]) => list[Math.floor(next() * list.length)]!,
    /** Takes the entries' `weight` into account. */
    weighted<T extends { weight: number }>(list: readonly T[]) {
      let left = next() * list.reduce((sum, entry) => sum + entry.weight, 0)
      return list.find((entry) => (left -= entry.weight) < 0) ?? list.at(-1)!
    },
  }
}
