/** The result of an operation that may fail in ordinary use: its data, or a Korean sentence for the user. */
export type Result<Data = object> = ({ ok: true } & Data) | { ok: false; error?: string }

export const refuse = (error: string) => ({ ok: false as const, error })
