/** Lets a page tell its own login's progress events from those of others. */
export const newLoginId = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
