/** A text as one word of a shell command. */
export const shellWord = (text: string) => `'${text.replaceAll("'", "'\\''")}'`
