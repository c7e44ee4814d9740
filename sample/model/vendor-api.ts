/*
 * Imitates usage and model-list endpoints with sample figures, and adds usage headers to answers
 * for Claude's messages. The exported function is tried with a request: true means it has sent the
 * response, false leaves that to the caller. For a messages path it only sets headers and returns
 * false, so it must run before the response's headers are sent.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { sendJson } from '../shared/http.js'

const inHours = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString()

const openRouterModel = (id: string, context: number, price: string, parameters = ['tools']) => ({
  id,
  context_length: context,
  pricing: { prompt: price, completion: price },
  supported_parameters: parameters,
})

const OPENROUTER_MODELS = [
  openRouterModel('deepseek/deepseek-v4.1-flash-1017', 1_000_000, '0.0000002'),
  openRouterModel('sample/large', 200_000, '0.000003'),
  openRouterModel('sample/small', 32_000, '0.0000001'),
  openRouterModel('sample/chat-only', 8_000, '0', []),
]

const claudeUsage = () => ({
  five_hour: { utilization: 18, resets_at: inHours(3.3) },
  seven_day: { utilization: 42, resets_at: inHours(93) },
  limits: [{ kind: 'weekly_scoped', scope: { model: { display_name: '샘플' } }, percent: 7, resets_at: inHours(93) }],
})

/** Each key has different figures, so that accounts can be distinguished. */
function opencodeUsage(key: string) {
  // Adds the character codes and keeps the remainder, 0 to 89, so a key gets the same percentages
  // every time. For 'ab', 97 + 98 = 195 leaves 15: 3.75, 7.5 and 15 percent.
  const used = [...key].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % 90
  return {
    usage: {
      rolling: { percent: used / 4, resetsAt: inHours(2) },
      weekly: { percent: used / 2, resetsAt: inHours(50) },
      monthly: { percent: used, resetsAt: inHours(400) },
    },
  }
}

/** Claude's service reports the usage with each answer, as HTTP headers. */
function reportClaudeUsage(response: ServerResponse) {
  const { five_hour: short, seven_day: long } = claudeUsage()
  const report = (name: string, value: string) => response.setHeader(`anthropic-ratelimit-unified-${name}`, value)
  report('status', 'allowed')
  for (const [name, { utilization, resets_at: resetsAt }] of Object.entries({ '5h': short, '7d': long })) {
    report(`${name}-status`, 'allowed')
    // A fraction here, where the usage body has a percentage: 18 becomes 0.18. The reset below
    // turns from ISO text into whole Unix seconds.
    report(`${name}-utilization`, `${utilization / 100}`)
    report(`${name}-reset`, `${Math.round(Date.parse(resetsAt) / 1_000)}`)
  }
}

/**
 * Answers for the vendors' usage and OpenRouter's model list; false for other paths. Keys with "expired" are refused,
 * and for Claude's usage every program but Claude Code.
 */
export function answerVendorApi({ url, headers }: IncomingMessage, response: ServerResponse): boolean {
  const key = headers.authorization?.replace('Bearer ', '') ?? ''
  if (url?.startsWith('/v1/messages')) reportClaudeUsage(response)
  const usage = url === '/api/oauth/usage' ? claudeUsage() : url === '/zen/go/v1/usage' ? opencodeUsage(key) : null
  // Comes before the key checks, so the model list needs no key. A usage path without an
  // authorization header gets 401, since the key is then empty.
  if (url === '/api/v1/models') sendJson(response, 200, { data: OPENROUTER_MODELS })
  else if (!usage) return false
  else if (!key || key.includes('expired')) sendJson(response, 401, { error: { message: 'invalid key' } })
  else if (url === '/api/oauth/usage' && !/^claude-(code|cli)\//.test(headers['user-agent'] ?? ''))
    sendJson(response, 429, { error: { type: 'rate_limit_error', message: 'Rate limited. Please try again later.' } })
  else sendJson(response, 200, usage)
  return true
}
