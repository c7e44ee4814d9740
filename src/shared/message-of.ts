/** The text of any thrown value. */
export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error ?? ''))
