/**
 * Returns the lines of one section, with an empty one last. Long rules are wrapped and indented in the source and are
 * one line in the text.
 */
export const section = (...blocks: (string | undefined)[]): string[] => [
  ...blocks.flatMap((block) => block?.replace(/\n {2,}/g, ' ').split('\n') ?? []),
  '',
]

/** An answer block that the chat draws as a card. */
export const cardExample = (kind: 'chart' | 'video-card', spec: object) =>
  `\`\`\`${kind}\n${JSON.stringify(spec)}\n\`\`\``
