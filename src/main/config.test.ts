/*
 * Writes a config.json into a temporary folder, passes a made-up environment, and compares the
 * complete result of `loadConfig`, so a setting taken from the wrong source shows up. Files that
 * cannot be used must raise an error that names the file.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  CAFE24_LOGIN_URL,
  DEFAULT_MCP_URL,
  SEARCH_ORIGIN,
  TALVERN_URL,
  WRENFIELD_URL,
} from '../shared/product-constants.js'
import { loadConfig } from './config.js'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'config-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * What remains when neither source sets anything; each case states only its differences.
 */
const defaults = {
  wrenfieldUrl: WRENFIELD_URL,
  mcpUrl: DEFAULT_MCP_URL,
  mcpToken: null,
  talvernUrl: TALVERN_URL,
  searchOrigin: SEARCH_ORIGIN,
  cafe24LoginUrl: CAFE24_LOGIN_URL,
  modelHubUrl: null,
  vendor: 'claude',
  updateFeedUrl: null,
}

test.each([
  { name: 'no file', expected: {} },
  {
    name: 'the file fills in, but never the hub',
    file: '{"vendor":"codex","wrenfieldUrl":"http://shop.test","mcpToken":"","talvernUrl":"http://other.test"}',
    expected: { vendor: 'codex', wrenfieldUrl: 'http://shop.test' },
  },
  {
    name: 'the environment wins unless it is empty',
    file: '{"wrenfieldUrl":"http://file.test","vendor":"codex"}',
    env: { WRENFIELD_URL: 'http://env.test', AGENT_VENDOR: '', ANTHROPIC_API_KEY: 'sk-made-up' },
    expected: { wrenfieldUrl: 'http://env.test', vendor: 'codex' },
  },
  { name: 'a list holds no settings', file: '["codex", 1]', expected: {} },
  {
    name: 'false and 0 count as empty, and the keys of another version are its own',
    file: '{"vendor":"codex","mcpToken":false,"mcpUrl":0,"modelHubUrl":"http://other.test"}',
    expected: { vendor: 'codex' },
  },
])('$name', ({ file, env = {}, expected }) => {
  // Without a text no file is written, which tests the missing file.
  if (file) writeFileSync(join(folder, 'config.json'), file)
  expect(loadConfig(folder, env)).toEqual({ ...defaults, ...expected })
})

// The three fail at different points: the first does not parse, the second parses to null, and the
// third holds a number where text is required.
test.each(['{broken', 'null', '{"mcpToken":7}'])('a file holding %s is named, not passed over', (text) => {
  writeFileSync(join(folder, 'config.json'), text)
  expect(() => loadConfig(folder, {})).toThrow('config.json')
})
