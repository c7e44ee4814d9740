/*
 * Builds environments from a made parent environment and compares them whole, so a variable that
 * leaks through or gets lost fails the test. Home folder and platform are passed in, which keeps
 * the results independent of the computer that runs them. The agent and command-line variants
 * share their expectations and differ by the variable that makes the executable run scripts.
 */
import { describe, expect, it } from 'vitest'
import { buildAgentEnv, buildCliEnv, proxyExemptions } from './child-environment.js'

/**
 * The double colon in PATH makes an empty entry, which must not survive.
 */
const parent = {
  PATH: '/custom/bin::/usr/bin',
  CLAUDE_CODE_ENTRYPOINT: 'cli',
  CLAUDE_CONFIG_DIR: '/config/claude',
  OPENCODE_CONFIG_DIR: '/config/opencode',
  ANTHROPIC_API_KEY: 'made-up',
  COMPANY_API_KEY: 'of a provider in the settings',
  OPENROUTER_API_KEY: 'made-up',
  WRENFIELD_MCP_TOKEN: 'made-up',
  SENTRY_DSN: 'made-up',
  CODEX_HOME: '/personal/codex',
  CODEX_CONFIG: '{"model":"personal"}',
  CODEX_PATH: '/personal/bin/codex',
}
/**
 * The parent's folders come first and duplicates keep their first place, so '/usr/bin' stands
 * second and is not repeated before '/bin'.
 */
const PATH =
  '/custom/bin:/usr/bin:/Users/test/.local/bin:/Users/test/.homebrew/bin:/Users/test/.bun/bin:/opt/homebrew/bin:/usr/local/bin:/bin:/usr/sbin:/sbin'
const LOCAL = 'localhost,127.0.0.1,::1'
const kept = {
  PATH,
  NO_PROXY: LOCAL,
  CLAUDE_CONFIG_DIR: '/config/claude',
  OPENCODE_CONFIG_DIR: '/config/opencode',
  COMPANY_API_KEY: 'of a provider in the settings',
}
/**
 * These stay for every vendor as long as no app profile applies, even for Codex.
 */
const personalCodex = {
  CODEX_HOME: parent.CODEX_HOME,
  CODEX_CONFIG: parent.CODEX_CONFIG,
  CODEX_PATH: parent.CODEX_PATH,
}

describe('the environment of an agent', () => {
  // In the last row the empty CODEX_CONFIG survives because the caller set it; the inherited value
  // would be dropped. The chosen OPENCODE_API_KEY passes for the same reason: the filter for
  // leaked names looks at inherited variables only.
  it.each([
    ['claude', {}, { ...kept, ...personalCodex }],
    ['opencode', { OPENCODE_API_KEY: 'chosen' }, { ...kept, ...personalCodex, OPENCODE_API_KEY: 'chosen' }],
    ['codex', {}, { ...kept, ...personalCodex }],
    [
      'codex',
      { WRENFIELD_CODEX_HOME: '/app/profile', CODEX_CONFIG: '' },
      { ...kept, WRENFIELD_CODEX_HOME: '/app/profile', CODEX_HOME: '/app/profile', CODEX_CONFIG: '' },
    ],
  ])(
    'holds none of the keys that the app chooses itself, except the chosen ones: %s, %o',
    (vendor, extra, expected) => {
      // A copy from before the calls shows that building an environment leaves the parent's object
      // unchanged.
      const before = structuredClone(parent)
      const env = buildAgentEnv(vendor, extra, parent, '/Users/test', 'darwin')
      expect(env).toEqual({ ...expected, ELECTRON_RUN_AS_NODE: '1' })
      expect(buildCliEnv(vendor, extra, parent, '/Users/test', 'darwin')).toEqual(expected)
      expect(parent).toEqual(before)
    },
  )

  it("prefers the session's Codex profile to the app's", () => {
    // Both places name a profile, and the one in the extra variables wins.
    const environment = { ...parent, WRENFIELD_CODEX_HOME: '/app/other' }
    const env = buildCliEnv('codex', { WRENFIELD_CODEX_HOME: '/app/profile' }, environment, '/Users/test', 'darwin')
    expect([env.CODEX_HOME, env.CODEX_CONFIG, env.CODEX_PATH]).toEqual(['/app/profile', undefined, undefined])
  })

  it('knows a variable by any spelling on Windows, and leaves the path alone', () => {
    // Names are compared in upper case on Windows, so 'Anthropic_Api_Key' and 'Codex_Config' are
    // dropped despite their spelling. The profile comes from the parent here, as no extra
    // variables are given.
    const environment = {
      Path: 'C:\\Tools',
      Anthropic_Api_Key: 'made-up',
      Codex_Config: '{}',
      WRENFIELD_CODEX_HOME: 'C:\\App',
    }
    expect(buildCliEnv('codex', {}, environment, 'C:\\Users\\test', 'win32')).toEqual({
      Path: 'C:\\Tools',
      NO_PROXY: LOCAL,
      WRENFIELD_CODEX_HOME: 'C:\\App',
      CODEX_HOME: 'C:\\App',
    })
  })
  it.each([
    [
      { no_proxy: 'bank.example', NO_PROXY: '' },
      { no_proxy: `bank.example,${LOCAL}`, NO_PROXY: LOCAL },
    ],
    [{ No_Proxy: `127.0.0.1,.example` }, { No_Proxy: '127.0.0.1,.example,localhost,::1' }],
    [{ NO_PROXY: '*' }, { NO_PROXY: '*' }],
  ])('keeps this computer out of the proxy, beside the hosts of the user: %o', (env, expected) => {
    expect(proxyExemptions(env as Record<string, string>)).toEqual(expected)
  })
})
