import type { Failure } from '../wire-format.js'

/**
 * The behaviour of the sample model, as data. A scenario starts when its pattern matches the user's request. Each tool
 * call ends one response of the model, and the next step follows the tool's result.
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
  /** JavaScript for Codex, from which it calls its tools. */
  | { script: string }
  /** A tool of an MCP server, by its bare name. */
  | { tool: string; input: Record<string, unknown> }

export type Step =
  /** `every`: milliseconds between pieces; `by`: characters a piece. */
  | { say: string | ((turn: Turn) => string); every?: number; by?: number }
  | { think: string; every?: number }
  /** `drop`: the connection closes this many milliseconds after the calls, before the response has ended. */
  | { call: ToolUse[] | ((turn: Turn) => ToolUse[]); drop?: number }
  /** Before a call: the answer reports a nearly full context, so that the agent summarises the conversation. */
  | { fills: true }
  | { wait: number }
  /** Delays the response until a test resolves the promise. */
  | { until: Promise<void> }
  | { fail: Failure }
  /** Closes the connection in the middle of the response. */
  | { drop: true }
  /** Never ends the response. */
  | { hang: true }
  /** Ends the response here: cut at its length limit, by a content filter, for an unknown reason, or with none at all. */
  | { finish: Finish }

export type Finish = 'length' | 'filter' | 'unknown' | 'missing'

export interface Scenario {
  name: string
  when: RegExp
  /** `tries`: how often the agent has asked for this response before, and was refused or saw it break off. */
  steps: Step[] | ((turn: Turn, tries?: number) => Step[])
}

/** What the model sees of the running turn. */
export interface Turn {
  /** The user's text, without the context that the app puts before it. */
  request: string
  /** The complete user message. */
  prompt: string
  /** Texts that tools returned in this turn, oldest first; without those of tool searches. */
  results: string[]
  /** Bare names of the tools that the request lists. Scripts of Codex can call more. */
  tools: string[]
  /** What was said before, oldest first. */
  history: Exchange[]
}

export interface Exchange {
  request: string
  answer: string
}

/** Splits a scenario at its calls and returns the steps of the current response. */
export function stepsOfAnswer(steps: readonly Step[], answersBefore: number): Step[] {
  const answers: Step[][] = [[]]
  for (const step of steps) {
    answers.at(-1)?.push(step)
    if ('call' in step) answers.push([])
  }
  return answers[answersBefore] ?? []
}
