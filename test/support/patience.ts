// A wait ends as soon as its condition holds, so a generous limit costs nothing and keeps a busy machine from failing it.
import { vi } from 'vitest'

const timeout = 15_000
const { waitUntil, waitFor } = vi
vi.waitUntil = (condition, options = { timeout }) => waitUntil(condition, options)
vi.waitFor = (check, options = { timeout }) => waitFor(check, options)
