import { join } from 'node:path'
import { readJsonFile } from '../base/atomic-file.js'
import type { Config } from '../shared/config.js'
import { CAFE24_LOGIN_URL, MCP_URL, SEARCH_ORIGIN, TALVERN_URL, WRENFIELD_URL } from '../shared/product-constants.js'

/** Reads the deployment settings: environment first, then the hand-edited config.json, then the defaults. */
export function loadConfig(userDataDir: string, env: NodeJS.ProcessEnv = process.env): Config {
  const path = join(userDataDir, 'config.json')
  const file = readJsonFile(path)
  if (file.state === 'damaged' || (file.state === 'read' && file.value === null)) {
    const cause = file.state === 'damaged' ? file.error : undefined
    const message = '설정 파일 config.json을 읽지 못했어요. 내용을 고치거나 파일을 옮긴 뒤 다시 실행해 주세요.'
    throw new Error(`${message}\n${path}`, { cause })
  }
  const stored = (file.state === 'read' ? file.value : {}) as Record<string, string | undefined>
  const wrong = Object.keys(stored).find((name) => stored[name] !== null && typeof stored[name] !== 'string')
  if (wrong) throw new Error(`설정 파일의 "${wrong}" 값은 따옴표로 감싼 글자여야 해요.\n${path}`)
  return {
    wrenfieldUrl: env.WRENFIELD_URL || stored.wrenfieldUrl || WRENFIELD_URL,
    mcpUrl: env.WRENFIELD_MCP_URL || stored.mcpUrl || MCP_URL,
    mcpToken: env.WRENFIELD_MCP_TOKEN || stored.mcpToken || null,
    talvernUrl: env.TALVERN_URL || TALVERN_URL,
    searchOrigin: env.WRENFIELD_SEARCH_ORIGIN || stored.searchOrigin || SEARCH_ORIGIN,
    cafe24LoginUrl: env.WRENFIELD_CAFE24_LOGIN_URL || CAFE24_LOGIN_URL,
    modelHubUrl: env.WRENFIELD_MODEL_HUB_URL || stored.modelHubUrl || null,
    vendor: env.AGENT_VENDOR || stored.vendor || 'claude',
    updateFeedUrl: env.DESKTOP_UPDATE_URL || stored.updateFeedUrl || null,
  }
}
