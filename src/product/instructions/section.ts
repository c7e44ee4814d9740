/** What the app offers an agent beside the Wrenfield tools. The instructions speak only of what is there. */
export interface AgentFeatures {
  screenTools: boolean
  computerTools: boolean
}

/**
 * The lines of one section, with an empty one last. Blocks hold one or several rules; a block that is switched off is
 * left out. Long rules are wrapped and indented in the source and stand on one line in the text.
 */
export const section = (...blocks: (string | false)[]): string[] => [
  ...blocks.filter((block) => block !== false).flatMap((block) => block.replace(/\n {2,}/g, ' ').split('\n')),
  '',
]

/** An answer block that the chat draws as a card. */
export const cardExample = (kind: 'chart' | 'video-card', spec: object) =>
  `\`\`\`${kind}\n${JSON.stringify(spec)}\n\`\`\``
