import { homedir } from 'node:os'

const REDACTED = '[REDACTED]'
/** How the names of secrets end, in records and in texts. */
const SECRET_NAMES =
  'api_key (access|refresh|id|auth|bearer)_token private_key password passwd secret 비밀번호'.replaceAll(' ', '|')
const SECRET_FIELD = new RegExp(`(${SECRET_NAMES.replaceAll('_', '')}|authorization|cookie)$`)
/** `NAME=value` and `"name": "value"`. The quotes may be escaped. */
const ASSIGNED_SECRET = new RegExp(
  `(?<name>${SECRET_NAMES.replaceAll('_', '[-_]?')}|(?<![\\w-])token)(?<quote>\\\\*["']?) *(?<sign>[=:]) *("[^"\\n]*"|'[^'\\n]*'|[^\\s,;]+)`,
  'gi',
)

const RULES: [RegExp, string][] = [
  [/authorization:[^\r\n]*/gi, `Authorization: ${REDACTED}`],
  [/cookie:[^\r\n]*/gi, `Cookie: ${REDACTED}`],
  [/Bearer\s+[\w.~+/=-]{8,}/g, `Bearer ${REDACTED}`],
  [/ghp_[A-Za-z0-9]{20,}/g, `ghp_${REDACTED}`],
  [/github_pat_\w{20,}/g, `github_pat_${REDACTED}`],
  [/sk-[\w-]{8,}/g, `sk-${REDACTED}`],
  [/\boc_[\w-]{8,}/g, `oc_${REDACTED}`],
  [/xox[baprs]-[A-Za-z0-9-]{8,}/g, `xox-${REDACTED}`],

  [/(?<![\w-])eyJ[\w-]*\.eyJ[\w-]*\.[\w-]+/g, '[REDACTED_JWT]'],
  [ASSIGNED_SECRET, `$<name>$<quote>$<sign>${REDACTED}`],
]
/** Most texts contain none of these, and skip the slower rules. */
const SUSPECT = /authorization:|cookie:|bearer|ghp_|github_pat_|sk-|oc_|xox|\.eyJ|key|token|passw|secret|비밀번호/i

/** Replaces the keys, tokens and cookies in a text with redaction marks. */
export function replaceSecrets(value: unknown): string {
  const text = String(value)
  return SUSPECT.test(text) ? RULES.reduce((masked, [shape, mark]) => masked.replace(shape, mark), text) : text
}

/** Caches the result by name: an agent's updates repeat the same few names. */
const verdicts = new Map<string, boolean>()
const MOST_VERDICTS = 2_000

function isSecretKey(key: string) {
  const known = verdicts.get(key)
  if (known !== undefined) return known
  const name = key.toLowerCase().replace(/[-_]/g, '')
  // Only as a whole name: counters end with it too.
  const isSecret = name === 'token' || SECRET_FIELD.test(name)
  if (verdicts.size < MOST_VERDICTS && key.length < 64) verdicts.set(key, isSecret)
  return isSecret
}

/**
 * Returns a redacted deep copy of a value, without the user's home folder in its paths. `secrets` are removed whatever
 * their form.
 */
export function sanitize(value: unknown, key = '', homeDir = homedir(), secrets: Iterable<string> = []): unknown {
  if (key && isSecretKey(key)) return REDACTED
  if (typeof value === 'string') {
    let text = value
    for (const secret of secrets) text = text.replaceAll(secret, REDACTED)
    return homeDir ? replaceSecrets(text).replaceAll(homeDir, '~') : replaceSecrets(text)
  }
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map((item) => sanitize(item, '', homeDir, secrets))
  // Built by spreading, since an assignment to a field named "__proto__" would set the prototype.
  const copy: Record<string, unknown> =
    value instanceof Error ? { name: value.name, message: value.message, stack: value.stack } : { ...value }
  for (const name of Object.keys(copy)) copy[name] = sanitize(copy[name], name, homeDir, secrets)
  return copy
}
