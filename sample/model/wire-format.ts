import type { ServerResponse } from 'node:http'
import type { ModelRequest } from './request.js'
import type { Finish } from './scenarios/scenario.js'
import type { WireCall } from './tools.js'

export type Failure =
  | 'usage-limit'
  | 'authentication'
  | 'overloaded'
  | 'rejected'
  /** A disturbance of the service. Codex' and OpenCode's report it within the response. */
  | 'server-error'
  /** The account's plan doesn't include the agent. */
  | 'no-plan'
  | 'safeguards'
  /** More bytes than the service takes. */
  | 'too-large'
  /** More text than fits in the model's memory. */
  | 'too-long'
  | 'disabled-model'

/** Writes one response. Text and thoughts may alternate; calls come last. */
export interface AnswerWriter {
  think(piece: string): void
  say(piece: string): void
  call(calls: WireCall[]): void
  /** Reports that the conversation nearly fills the model's memory. */
  fill(): void
  /** `finish`: why the answer isn't complete. */
  end(finish?: Finish): void
}

/** The tokens of a request that are reported in an answer. */
export const USUAL_TOKENS = 100
/** More than any agent lets a conversation of the sample's models have. */
export const NEARLY_FULL_TOKENS = 990_000

export interface WireFormat {
  /** Whether requests to this path are written in this format. */
  matches(path: string): boolean
  read(body: unknown): ModelRequest
  answer(response: ServerResponse, request: Pick<ModelRequest, 'model'>): AnswerWriter
  fail(response: ServerResponse, failure: Failure, resetsAt: Date): void
}

export const STREAM_HEADERS = { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-cache' }

/** Returns a function that writes events to the response, and begins it if it hasn't begun. */
export function eventWriter(response: ServerResponse) {
  if (!response.headersSent) response.writeHead(200, STREAM_HEADERS)
  return (type: string, data: object) =>
    response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...data })}\n\n`)
}

/** Unique also after a restart: a resumed agent finds the results of its calls by their ids. */
let lastId = Date.now()
export const newId = (prefix: string) => `${prefix}_${(++lastId).toString(36).padStart(8, '0')}`
