import { setTimeout as wait } from 'node:timers/promises'
import { isRecord } from '../shared/read-value.js'
import type { FigmaStatus } from './agent-session-options.js'

/** The Figma server's name in the settings of every agent. */
export const FIGMA_SERVER_NAME = 'figma'
/** The sample sets a local address, so that its agents connect to nothing outside. */
export const FIGMA_MCP_URL = process.env.WRENFIELD_FIGMA_MCP_URL || 'https://mcp.figma.com/mcp'
/** The time limit of a login in the browser. */
export const LOGIN_TIMEOUT_MS = 5 * 60_000

/** A login that can't begin, with a message for the user. Any other error of a login has the agent's own words. */
export class FigmaLoginRefusal extends Error {}

const FILE_KEY = /^[A-Za-z0-9]{10,64}$/

export const isFigmaMcpUrl = (url: unknown): boolean =>
  typeof url === 'string' && url.trim().toLowerCase().replace(/\/$/, '') === FIGMA_MCP_URL

/** True if a request mentions Figma, so that a missing login is worth a notice. */
export const mentionsFigma = (text: unknown): boolean =>
  typeof text === 'string' && /figma\.com\/|피그마|피그잼|figjam|\bfigma\b/i.test(text)

export interface FigmaViewTarget {
  fileKey: string
  nodeId: string | null
  url: string
}

type Fields = Record<string, unknown>
const firstText = (...values: unknown[]) => values.find((value) => typeof value === 'string') as string | undefined

/** Returns the literal after a key such as `fileKey:` or `node_id:` in program text. */
const literalAfter = (code: string, key: string) =>
  new RegExp(`\\b${key}\\s*:\\s*(?:"([^"]*)"|'([^']*)'|\`([^\`]*)\`)`)
    .exec(code)
    ?.slice(1)
    .find((text) => text !== undefined)

/**
 * Reads the file of a Figma call. The agents report it in different forms: the input itself, within `arguments`, or
 * code that makes the call.
 */
function fileNamedIn(input: Fields, title: unknown): { fileKey?: string; nodeId?: string } | null {
  if (typeof input.code === 'string') {
    if (!/\btools\.figma\./.test(input.code)) return null
    return { fileKey: literalAfter(input.code, 'file_?[kK]ey'), nodeId: literalAfter(input.code, 'node_?[iI]d') }
  }
  if (![title, input.server].some((name) => typeof name === 'string' && /figma/i.test(name))) return null
  const values = isRecord(input.arguments) ? input.arguments : input
  return { fileKey: firstText(values.fileKey, values.file_key), nodeId: firstText(values.nodeId, values.node_id) }
}

/** Returns the Figma file that a tool call works on, for the work browser to show. */
export function figmaViewTarget(update: unknown): FigmaViewTarget | null {
  if (!isRecord(update) || !isRecord(update.rawInput)) return null
  if (update.sessionUpdate !== 'tool_call' && update.sessionUpdate !== 'tool_call_update') return null
  const { fileKey, nodeId = null } = fileNamedIn(update.rawInput, update.title) ?? {}
  if (!fileKey || !FILE_KEY.test(fileKey)) return null
  const node = nodeId && /^\d+[:-]\d+$/.test(nodeId) ? `?node-id=${nodeId.replace(':', '-')}` : ''
  return { fileKey, nodeId, url: `https://www.figma.com/file/${fileKey}${node}` }
}

/** Returns the file of an address on any of Figma's pages. */
export function figmaFileKeyOf(address: string): string | null {
  if (!URL.canParse(address)) return null
  const { hostname, pathname } = new URL(address)
  if (hostname !== 'figma.com' && !hostname.endsWith('.figma.com')) return null
  return /^\/(?:file|design|board|proto|slides)\/([A-Za-z0-9]{10,64})/.exec(pathname)?.[1] ?? null
}

/** Polls until a login has succeeded. Resolves with false after the time limit or an abort. */
export async function waitForConnected(
  check: () => Promise<FigmaStatus> | FigmaStatus,
  {
    intervalMs = 2_000,
    timeoutMs = LOGIN_TIMEOUT_MS,
    signal,
    onTick,
  }: { intervalMs?: number; timeoutMs?: number; signal?: AbortSignal; onTick?: () => unknown } = {},
): Promise<boolean> {
  const deadline = performance.now() + timeoutMs
  const statusNow = async () => check()
  const tick = async () => onTick?.()
  while (performance.now() < deadline && !signal?.aborted) {
    // A failed check counts as not connected yet.
    if ((await statusNow().catch(() => null)) === 'connected') return true
    await tick().catch(() => {})
    await wait(intervalMs, undefined, { signal }).catch(() => {})
  }
  return false
}
