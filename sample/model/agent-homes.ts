import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { messageOf } from '../../src/shared/message-of.js'
import { fieldsOf, parseJson } from '../../src/shared/read-value.js'
import { shellWord } from '../shared/shell-word.js'
import { codexModelCatalog } from './codex-models.js'

const KEY = 'sample-key'
/** OpenCode sends pictures only to a model whose settings say so. */
const SEES_PICTURES = { attachment: true, modalities: { input: ['text', 'image'], output: ['text'] } }

function link(target: string, path: string) {
  mkdirSync(dirname(path), { recursive: true })
  rmSync(path, { force: true })
  // Windows allows links in developer mode only.
  if (process.platform === 'win32') copyFileSync(target, path)
  else symlinkSync(target, path)
}

/** Installs OpenCode where its own installer would: the app uses the user's copy and bundles none. */
function installOpencode(home: string) {
  const { platform, arch } = process
  const [system, name] = platform === 'win32' ? ['windows', 'opencode.exe'] : [platform, 'opencode']
  const installed = join(home, '.opencode', 'bin', name)
  try {
    const manifest = createRequire(import.meta.url).resolve(`opencode-${system}-${arch}/package.json`)
    link(join(dirname(manifest), 'bin', name), installed)
  } catch (error) {
    console.error('샘플에서 OpenCode는 쓸 수 없어요:', messageOf(error))
  }
  return installed
}

/** A file of the Codex package for this system. Throws when it has none. */
function codexFile(...path: string[]) {
  const { platform, arch } = process
  const manifest = createRequire(import.meta.url).resolve(`@openai/codex-${platform}-${arch}/package.json`)
  const vendor = join(dirname(manifest), 'vendor')
  const file = readdirSync(vendor)
    .map((triple) => join(vendor, triple, ...path))
    .find(existsSync)
  if (!file) throw new Error(`the Codex package has no ${join(...path)}`)
  return file
}

/** OpenCode would download ripgrep for its first file search. This provides the one from Codex's package. */
function installRipgrep(home: string) {
  const name = process.platform === 'win32' ? 'rg.exe' : 'rg'
  try {
    link(codexFile('codex-path', name), join(home, '.cache', 'opencode', 'bin', name))
  } catch (error) {
    console.error('OpenCode가 파일 검색 도구를 스스로 내려받을 거예요:', messageOf(error))
  }
}

/**
 * The app runs Codex in profiles of its own, one for each account, where the user's settings don't apply. This launcher
 * takes the sample's settings into all of them.
 */
function installCodex(home: string, settings: string[]) {
  const launcher = join(home, 'bin', 'codex')
  try {
    if (process.platform === 'win32') throw new Error('Windows에서는 샘플 모델에 연결하지 못해요.')
    const program = codexFile('bin', 'codex')
    const options = settings.map((setting) => `-c ${shellWord(setting)}`).join(' ')
    mkdirSync(dirname(launcher), { recursive: true })
    writeFileSync(launcher, `#!/bin/sh\nexec ${shellWord(program)} ${options} "$@"\n`, { mode: 0o700 })
  } catch (error) {
    console.error('샘플에서 Codex는 쓸 수 없어요:', messageOf(error))
  }
  return launcher
}

/**
 * Gives the agent programs a home of their own in which they find the sample model, as a user's own settings would
 * name one. Nothing of the surrounding environment's keys, logins or addresses is used. Codex refuses a home below the
 * system's temporary folder.
 */
export function prepareAgentHomes(home: string, modelUrl: string) {
  const write = (path: string, text: string) => {
    mkdirSync(join(home, path, '..'), { recursive: true })
    writeFileSync(join(home, path), text, { mode: 0o600 })
  }
  write(
    '.claude/settings.json',
    JSON.stringify({
      env: {
        ANTHROPIC_BASE_URL: modelUrl,
        // A login rather than a key: only then does Claude Code report when a usage limit ends.
        CLAUDE_CODE_OAUTH_TOKEN: KEY,
        // With the second one, Claude Code knows the plan's usage.
        CLAUDE_CODE_OAUTH_SCOPES: 'user:inference user:profile',
        DISABLE_AUTOUPDATER: '1',
        DISABLE_TELEMETRY: '1',
        DISABLE_ERROR_REPORTING: '1',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      },
    }),
  )
  // Claude Code would otherwise ask its maker for the account.
  const claudeState = join(home, '.claude.json')
  const account = {
    accountUuid: '00000000-0000-4000-8000-000000000001',
    organizationUuid: '00000000-0000-4000-8000-000000000002',
    emailAddress: 'sample@example.com',
    billingType: 'stripe_subscription',
    accountCreatedAt: '2026-01-01T00:00:00Z',
    subscriptionCreatedAt: '2026-01-01T00:00:00Z',
    ccOnboardingFlags: {},
    // It asks again when this is a day old.
    profileFetchedAt: Date.now() + 365 * 86_400_000,
  }
  const known = existsSync(claudeState) ? fieldsOf(parseJson(readFileSync(claudeState, 'utf8'))) : {}
  write('.claude.json', JSON.stringify({ ...known, oauthAccount: account }))
  // The app reads the usage with this login.
  write('.claude/.credentials.json', JSON.stringify({ claudeAiOauth: { accessToken: KEY } }))
  // Onboarding checks each program for a login. On Windows, Codex would take it to its maker's server.
  if (process.platform !== 'win32' && !existsSync(join(home, '.codex/auth.json')))
    write('.codex/auth.json', JSON.stringify({ OPENAI_API_KEY: KEY }))
  write('.local/share/opencode/auth.json', JSON.stringify({ 'opencode-go': { type: 'api', key: KEY } }))
  write('.codex/models.json', JSON.stringify(codexModelCatalog()))
  const codexSettings = [
    'model = "sample"',
    `model_catalog_json = ${JSON.stringify(join(home, '.codex/models.json'))}`,
    'model_provider = "sample"',
    'check_for_update_on_startup = false',
    'analytics.enabled = false',
    // They come from a repository on the internet, which Codex would ask at every start.
    'features.plugins = false',
    'model_providers.sample.name = "sample"',
    `model_providers.sample.base_url = "${modelUrl}/v1"`,
    'model_providers.sample.wire_api = "responses"',
    `model_providers.sample.experimental_bearer_token = "${KEY}"`,
    'model_providers.sample.request_max_retries = 0',
    'model_providers.sample.stream_max_retries = 2',
  ]
  write('.codex/config.toml', `${codexSettings.join('\n')}\n`)
  // Without them OpenCode never summarises a conversation.
  const limit = { context: 200_000, output: 32_000 }
  write(
    '.config/opencode/opencode.json',
    JSON.stringify({
      autoupdate: false,
      share: 'disabled',
      provider: {
        // Without a model in the settings, OpenCode begins with a free one of its maker.
        opencode: { options: { baseURL: `${modelUrl}/v1` } },
        // The app shows the models of the plan that OpenCode's own accounts have.
        'opencode-go': {
          npm: '@ai-sdk/openai-compatible',
          name: '샘플',
          options: { baseURL: `${modelUrl}/v1`, apiKey: KEY },
          models: {
            sample: { name: '샘플 모델', ...SEES_PICTURES, limit },
            'sample-mini': { name: '작은 샘플 모델', ...SEES_PICTURES, limit },
          },
          whitelist: ['sample', 'sample-mini'],
        },
      },
    }),
  )
  // Without these, OpenCode asks the package registry for its plugin package before every session.
  for (const folder of ['.config/opencode', '.opencode']) {
    write(
      `${folder}/package-lock.json`,
      JSON.stringify({ packages: { '': { dependencies: { '@opencode-ai/plugin': '*' } } } }),
    )
    mkdirSync(join(home, folder, 'node_modules'), { recursive: true })
  }
  installRipgrep(home)
  if (process.platform === 'win32') {
    for (const name of ['Roaming', 'Local']) mkdirSync(join(home, 'AppData', name), { recursive: true })
  }
  const env = {
    PATH: process.env.PATH ?? '',
    HOME: home,
    // Windows finds the home folder, and with it the user's own logins, by these.
    USERPROFILE: home,
    APPDATA: join(home, 'AppData', 'Roaming'),
    LOCALAPPDATA: join(home, 'AppData', 'Local'),
    // Few Linux systems have the Korean locale; without its locale the terminal shows Korean letters as bytes.
    LANG: process.platform === 'linux' ? 'C.UTF-8' : 'ko_KR.UTF-8',
    WRENFIELD_VENDOR_API_URL: modelUrl,
    WRENFIELD_FIGMA_MCP_URL: `${modelUrl}/figma/mcp`,
    CODEX_PATH: installCodex(home, codexSettings),
    // The app itself would fetch newer agents.
    DISABLE_AUTOUPDATER: '1',
    OPENCODE_DISABLE_AUTOUPDATE: '1',
    OPENCODE_DISABLE_MODELS_FETCH: '1',
  }
  return { env, codexHome: join(home, '.codex'), opencode: installOpencode(home) }
}
