import { homedir as userHome } from 'node:os'
import { maskSecrets } from '../sessions/mask-secrets.js'
import { replaceSecrets } from './diagnostics/redaction.js'

const EMAIL = /[\w.%+-]{1,64}@(?:[a-z\d-]{1,63}\.)+[a-z]{2,}/gi
const NAMED_SECRET = /((?:token|secret|password|api[_-]?key)["']?\s*[=:]\s*["']?)[^\s"',&]+/gi

export const maskHome = (text: string, homedir = userHome()) =>
  homedir.length > 1 ? text.replaceAll(homedir, '~') : text

/** Removes home folders, keys, tokens and e-mail addresses from a tool's output, so that it can be shown or forwarded. */
export const maskPersonal = (text: string, homedir?: string) =>
  replaceSecrets(maskSecrets(maskHome(text, homedir)))
    .replace(NAMED_SECRET, '$1***')
    .replace(EMAIL, '***')
