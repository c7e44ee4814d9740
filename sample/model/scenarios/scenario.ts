/**
 * What the sample model does, as data. A scenario begins when its words stand in the user's request; each call of a
 * tool ends one answer of the model, and the next step follows the tool's result.
 */
export type ToolUse =
  /** `outside`: why it has to run outside a sandbox. The user decides on that. */
  | { shell: string; outside?: string }
  | { write: string; content: string }
  | { edit: string; from: string; to: string }
  | { read: string }
  | {
      ask: {
        header: string
        question: string
        options: { label: string; description: string }[]
        multiSelect?: boolean
      }[]
    }
  /** A plan that the user approves or sends back. */
  | { propose: string }
  | { todo: { content: string; status: 'pending' | 'in_progress' | 'completed' }[] }
  | { delegate: string; id?: string; prompt: string }
  /** A tool of an MCP server, by its bare name. */
  | { tool: string; input: Record<string, unknown> }

export type Step =
  /** `every`: milliseconds between pieces; `by`: characters a piece. */
  | { say: string | ((turn: Turn) => string); every?: number; by?: number }
  | { think: string; every?: number }
  | { call: ToolUse[] | ((turn: Turn) => ToolUse[]) }
  | { wait: number }
  /** The answer is held back until a test lets it go. */
  | { until: Promise<void> }
  | { fail: 'usage-limit' | 'authentication' | 'overloaded' | 'rejected' }
  /** The line goes dead in the middle. */
  | { drop: true }
  /** No end ever comes. */
  | { hang: true }

export interface Scenario {
  name: string
  when: RegExp
  steps: Step[] | ((turn: Turn) => Step[])
}

/** What the model sees of the running turn. */
export interface Turn {
  /** The user's own words, without what the app puts before them. */
  request: string
  /** Everything that came as the user's message. */
  prompt: string
  /** Texts that tools returned in this turn, oldest first; without those of tool searches. */
  results: string[]
  /** Bare names of all tools that can be called. */
  tools: string[]
  /** Earlier requests of the conversation, oldest first. */
  history: string[]
}

/** Cuts a scenario at its calls and takes the piece that comes now. */
export function stepsOfAnswer(steps: readonly Step[], answersBefore: number): Step[] {
  const answers: Step[][] = [[]]
  for (const step of steps) {
    answers.at(-1)?.push(step)
    if ('call' in step) answers.push([])
  }
  return answers[answersBefore] ?? []
}
