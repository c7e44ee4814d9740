import { homedir } from 'node:os'
import { join } from 'node:path'
import { readJsonFile } from '../../base/atomic-file.js'
import type { Environment } from '../../sessions/child-environment.js'
import { fieldsOf } from '../../shared/read-value.js'

/**
 * Reads from the settings files where Claude connects and how it logs in, for a Claude process that loads none of them.
 * Throws when a file can't be read: it could name a gateway.
 */
export function readConnectionSettings(cwd: string, env: Environment) {
  const files = [
    join(env.CLAUDE_CONFIG_DIR || join(env.HOME || homedir(), '.claude'), 'settings.json'),
    join(cwd, '.claude', 'settings.json'),
    join(cwd, '.claude', 'settings.local.json'),
  ]
  const variables: Environment = {}
  let apiKeyHelper: string | undefined
  for (const path of files) {
    const file = readJsonFile(path)
    if (file.state === 'damaged') throw new Error('Claude 설정 파일을 읽지 못했어요.')
    const settings = fieldsOf(file.state === 'read' && file.value)
    for (const [name, value] of Object.entries(fieldsOf(settings.env))) variables[name] = String(value)
    if (typeof settings.apiKeyHelper === 'string') apiKeyHelper = settings.apiKeyHelper
  }
  return { env: { ...env, ...variables }, ...(apiKeyHelper && { settings: { apiKeyHelper } }) }
}
