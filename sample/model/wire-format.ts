import type { ServerResponse } from 'node:http'
import type { ModelRequest } from './request.js'
import type { Finish } from './scenarios/scenario.js'
import type { WireCall } from './tools.js'

export type Failure = 'usage-limit' | 'authentication' | 'overloaded' | 'rejected'

/** Writes one response. Text and thoughts may alternate; calls come last. */
export interface AnswerWriter {
  think(piece: string): void
  say(piece: string): void
  call(calls: WireCall[]): void
  /** `finish`: why the answer isn't complete. */
  end(finish?: Finish): void
}

export interface WireFormat {
  /** Whether requests to this path are written in this format. */
  matches(path: string): boolean
  read(body: unknown): ModelRequest
  answer(response: ServerResponse, request: ModelRequest): AnswerWriter
  fail(response: ServerResponse, failure: Failure, resetsAt: Date): void
}

export const STREAM_HEADERS = { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-cache' }

/** Unique also after a restart: a resumed agent finds the results of its calls by their ids. */
let lastId = Date.now()
export const newId = (prefix: string) => `${prefix}_${(++lastId).toString(36).padStart(8, '0')}`
