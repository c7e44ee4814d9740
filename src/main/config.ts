/*
 * Merges the environment, config.json and built-in constants into the app's settings, and throws
 * when the file cannot be used. Some settings, such as the hub's address, are never read from the
 * file.
 */
import { join } from 'node:path'
import { readJsonFile } from '../base/atomic-file.js'
import type { Config } from '../shared/config.js'
import {
  CAFE24_LOGIN_URL,
  DEFAULT_MCP_URL,
  SEARCH_ORIGIN,
  TALVERN_URL,
  WRENFIELD_URL,
} from '../shared/product-constants.js'
import { fieldsOf } from '../shared/read-value.js'

/** Reads the deployment settings: environment first, then the hand-edited config.json, then the defaults. */
export function loadConfig(userDataDir: string, env: NodeJS.ProcessEnv = process.env): Config {
  const path = join(userDataDir, 'config.json')
  const file = readJsonFile(path)
  // A missing file is fine, but one that holds `null` counts as unreadable, so a spoiled file does
  // not silently yield the defaults.
  if (file.state === 'damaged' || (file.state === 'read' && file.value === null)) {
    const cause = file.state === 'damaged' ? file.error : undefined
    const message = '설정 파일 config.json을 읽지 못했어요. 내용을 고치거나 파일을 옮긴 뒤 다시 실행해 주세요.'
    throw new Error(`${message}\n${path}`, { cause })
  }
  const stored = fieldsOf(file.state === 'read' && file.value)
  /** Other keys may belong to another version. */
  function read(name: string) {
    // An empty string, 0 and false become null and let the default through; a 7 passes this line
    // and is rejected below.
    const value = stored[name] || null
    if (value === null || typeof value === 'string') return value
    throw new Error(`설정 파일의 "${name}" 값은 따옴표로 감싼 글자여야 해요.\n${path}`)
  }
  // `||` rather than `??`, so that an environment variable set to an empty string falls through to
  // the next source.
  return {
    wrenfieldUrl: env.WRENFIELD_URL || read('wrenfieldUrl') || WRENFIELD_URL,
    mcpUrl: env.WRENFIELD_MCP_URL || read('mcpUrl') || DEFAULT_MCP_URL,
    mcpToken: env.WRENFIELD_MCP_TOKEN || read('mcpToken') || null,
    talvernUrl: env.TALVERN_URL || TALVERN_URL,
    searchOrigin: env.WRENFIELD_SEARCH_ORIGIN || SEARCH_ORIGIN,
    cafe24LoginUrl: env.WRENFIELD_CAFE24_LOGIN_URL || CAFE24_LOGIN_URL,
    modelHubUrl: env.WRENFIELD_MODEL_HUB_URL || null,
    vendor: env.AGENT_VENDOR || read('vendor') || 'claude',
    updateFeedUrl: env.DESKTOP_UPDATE_URL || read('updateFeedUrl') || null,
  }
}
