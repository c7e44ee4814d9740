/*
 * Asks a vendor's command-line tool for its login state and reduces the printed output to a
 * LoginStatus. checkLoginStatus picks the arguments by vendor, callTool runs them in the tool's
 * environment, and failureOf looks at the result before a parser reads it. The parsers work on
 * text alone and start nothing. A vendor other than claude and opencode takes the Codex path.
 */
import { stripVTControlCharacters } from 'node:util'
import { type ProgramResult, runProgram } from '../base/run-program.js'
import type { Environment } from '../sessions/child-environment.js'
import type { ChosenBinary, LoginStatus } from '../shared/diagnosis.js'
import { cutText, fieldsOf, isRecord, parseJson, textOr } from '../shared/read-value.js'

type Provider = NonNullable<LoginStatus['providers']>[number]

/** The command line of a vendor's tool. */
export interface VendorTool {
  binary: Pick<ChosenBinary, 'command' | 'args'>
  env: Environment
  run?: typeof runProgram
}

/**
 * The timeout message in failureOf spells out these ten seconds, so the two must change together.
 */
const STATUS_TIMEOUT_MS = 10_000

export const callTool = (
  { binary, env, run = runProgram }: VendorTool,
  args: string[],
  timeoutMs = STATUS_TIMEOUT_MS,
) => run(binary.command, [...binary.args, ...args], { env, timeoutMs })

const LOGGED_OUT = { loggedIn: false, method: null } as const
const API_PROVIDERS = [
  'firstParty',
  'bedrock',
  'vertex',
  'foundry',
  'anthropicAws',
  'anthropicGoogleCloud',
  'mantle',
  'gateway',
]
/**
 * The first match wins, so a method that names both OAuth and the console counts as a
 * subscription.
 */
const CLAUDE_METHODS: readonly [RegExp, string][] = [
  [/claude\.?ai|oauth|subscription/i, '구독'],
  [/console/i, '콘솔(API 과금)'],
  [/api.?key/i, 'API 키'],
]

/** Reads only the named fields, so that no token in the output can reach a page. */
export function parseClaudeAuthStatus(stdout: string): LoginStatus {
  const status = fieldsOf(parseJson(stdout))
  // Only the boolean counts: the string "true" reads as logged out.
  if (status.loggedIn !== true) return LOGGED_OUT
  // "none" becomes an empty name, which matches no label and ends as a null method.
  const named = status.authMethod === 'none' ? '' : cutText(status.authMethod, 100)
  const account = {
    email: cutText(status.email, 254),
    organization: cutText(status.orgName, 100) || cutText(status.organization, 100),
    subscriptionType: cutText(status.subscriptionType, 40),
    apiProvider: API_PROVIDERS.find((name) => name === cutText(status.apiProvider, 40)),
  }
  // The filter drops empty values, so an apiProvider outside the list above leaves no field at
  // all.
  return {
    loggedIn: true,
    method: CLAUDE_METHODS.find(([sign]) => sign.test(named))?.[1] ?? (named || null),
    ...Object.fromEntries(Object.entries(account).filter(([, value]) => value)),
  }
}

/**
 * The negative phrase is tested first, because "not logged in" also contains "logged in". The m
 * flag lets the key message begin any line, as the caller joins two streams.
 */
export function parseCodexLoginStatus(output: string): LoginStatus {
  // Newer versions don't report a key as a login.
  if (/not logged in/i.test(output) || !/logged in|^\s*api key configured/im.test(output)) return LOGGED_OUT
  if (/chatgpt/i.test(output)) return { loggedIn: true, method: 'ChatGPT' }
  return { loggedIn: true, method: /api key/i.test(output) ? 'API 키' : null }
}

/** OpenCode's own plans precede other providers. */
export function opencodeMethodLabel(providers: readonly Provider[]): string | null {
  // A plan wins wherever it stands: with another provider first and "OpenCode Zen" second, the
  // label is still the one for Zen.
  const plan = providers.map(({ provider }) => /opencode\s*(go|zen)/i.exec(provider)?.[1]).find(Boolean)
  if (plan) return plan.toLowerCase() === 'go' ? 'Go 로그인' : 'Zen 로그인'
  return providers[0] ? `${providers[0].provider} 로그인` : null
}

const statusOf = (providers: Provider[]): LoginStatus => ({
  loggedIn: providers.length > 0,
  method: opencodeMethodLabel(providers),
  providers,
})

/** Reads the bullets of OpenCode 1 and the table of OpenCode 2. */
export function parseOpencodeAuthList(output: string): LoginStatus {
  // Color codes before a bullet or a name would keep the anchored patterns below from matching.
  const lines = stripVTControlCharacters(output).split(/\r?\n/)
  return statusOf(
    lines.flatMap((line): Provider[] => {
      // "● Foo Bar api" gives the provider "Foo Bar" and the type "api". The type must end the
      // line.
      const [, name, type = null] = /^\s*[●•*]\s+(.+?)\s+(api|oauth)\s*$/.exec(line) ?? []
      if (name) return [{ provider: name.trim(), type }]
      // In a table row the name ends at the first run of two spaces: "Foo Bar  key  stored" gives
      // "Foo Bar".
      const [, column] = /^([\p{L}\p{N}].*?)\s{2,}\S.*\sstored\s*$/iu.exec(line) ?? []
      return column ? [{ provider: column.trim(), type: 'stored' }] : []
    }),
  )
}

/** Null when the tool doesn't support JSON output. */
export function parseOpencodeAuthListJson(stdout: string): LoginStatus | null {
  const list = parseJson(stdout)
  // An empty array is a real answer and means logged out, while null sends the caller to the plain
  // list.
  if (!Array.isArray(list)) return null
  return statusOf(
    list.filter(isRecord).flatMap(({ name, id, connections }) => {
      // A provider with two connections gives two entries, and one without connections gives none,
      // so it doesn't count as a login.
      const provider = textOr(name, textOr(id, null))
      if (provider === null || !Array.isArray(connections)) return []
      return connections
        .map(fieldsOf)
        .map(({ label, type }) => ({ provider, label: textOr(label, null), type: textOr(type, null) }))
    }),
  )
}

function failureOf({ failure }: ProgramResult): LoginStatus | null {
  if (!failure) return null
  const isTooSlow = failure.reason === 'timeout'
  return { ...LOGGED_OUT, error: isTooSlow ? '로그인 상태 확인이 10초 안에 끝나지 않았어요' : failure.message }
}

/** Runs a vendor's tool to read whether a user is logged in. Never fails, and never calls a model. */
export async function checkLoginStatus(vendor: string, tool: VendorTool): Promise<LoginStatus> {
  const call = (...args: string[]) => callTool(tool, args)
  if (vendor === 'claude') {
    const result = await call('auth', 'status', '--json')
    return failureOf(result) ?? parseClaudeAuthStatus(result.stdout)
  }
  if (vendor !== 'opencode') {
    const result = await call('login', 'status')
    return failureOf(result) ?? parseCodexLoginStatus(`${result.stdout}\n${result.stderr}`)
  }

  const json = await call('auth', 'list', '--format', 'json')
  // A failure of the JSON call isn't reported: the plain call below runs instead, and its own
  // failure is the one shown.
  const listed = failureOf(json) ? null : parseOpencodeAuthListJson(json.stdout)
  if (listed) return listed
  const result = await call('auth', 'list')
  const status = failureOf(result) ?? parseOpencodeAuthList(`${result.stdout}\n${result.stderr}`)
  // A broken tool must not look like one that only lacks a key.
  if (status.loggedIn || !result.code) return status
  return { ...LOGGED_OUT, error: `로그인 상태 확인 명령이 종료 코드 ${result.code}로 끝났어요` }
}
