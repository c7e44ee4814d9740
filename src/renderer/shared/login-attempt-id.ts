/** The id by which a page recognises its own login's progress events. */
export const newLoginAttemptId = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
