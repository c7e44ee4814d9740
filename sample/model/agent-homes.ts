import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { codexModelCatalog } from './codex-models.js'

const KEY = 'sample-key'

/** Puts OpenCode where its own installer would: the app uses the user's copy and brings none. */
function installOpencode(home: string) {
  const { platform, arch } = process
  const [system, name] = platform === 'win32' ? ['windows', 'opencode.exe'] : [platform, 'opencode']
  const installed = join(home, '.opencode', 'bin', name)
  try {
    const manifest = createRequire(import.meta.url).resolve(`opencode-${system}-${arch}/package.json`)
    mkdirSync(dirname(installed), { recursive: true })
    rmSync(installed, { force: true })
    symlinkSync(join(dirname(manifest), 'bin', name), installed)
  } catch (error) {
    console.error('the sample goes without OpenCode:', (error as Error).message)
  }
  return installed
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
        // A login rather than a key: only then does Claude Code tell when a usage limit ends.
        CLAUDE_CODE_OAUTH_TOKEN: KEY,
        DISABLE_AUTOUPDATER: '1',
        DISABLE_TELEMETRY: '1',
        DISABLE_ERROR_REPORTING: '1',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      },
    }),
  )
  write('.codex/models.json', JSON.stringify(codexModelCatalog()))
  write(
    '.codex/config.toml',
    [
      'model = "sample"',
      `model_catalog_json = ${JSON.stringify(join(home, '.codex/models.json'))}`,
      'model_provider = "sample"',
      'check_for_update_on_startup = false',
      '[analytics]',
      'enabled = false',
      '[model_providers.sample]',
      'name = "sample"',
      `base_url = "${modelUrl}/v1"`,
      'wire_api = "responses"',
      `experimental_bearer_token = "${KEY}"`,
      'request_max_retries = 0',
      'stream_max_retries = 0',
      '',
    ].join('\n'),
  )
  write(
    '.config/opencode/opencode.json',
    JSON.stringify({
      autoupdate: false,
      share: 'disabled',
      model: 'opencode-go/sample',
      small_model: 'opencode-go/sample',
      provider: {
        // The app shows the models of the plan that OpenCode's own accounts have.
        'opencode-go': {
          npm: '@ai-sdk/openai-compatible',
          name: '샘플',
          options: { baseURL: `${modelUrl}/v1`, apiKey: KEY },
          models: { sample: { name: '샘플 모델' }, 'sample-mini': { name: '작은 샘플 모델' } },
          whitelist: ['sample', 'sample-mini'],
        },
      },
    }),
  )
  // Without these, OpenCode asks the package registry for its plugin package before every session.
  write(
    '.config/opencode/package-lock.json',
    JSON.stringify({ packages: { '': { dependencies: { '@opencode-ai/plugin': '*' } } } }),
  )
  mkdirSync(join(home, '.config/opencode/node_modules'), { recursive: true })
  const env = {
    PATH: process.env.PATH ?? '',
    HOME: home,
    LANG: 'ko_KR.UTF-8',
    OPENCODE_DISABLE_AUTOUPDATE: '1',
    OPENCODE_DISABLE_MODELS_FETCH: '1',
  }
  return { env, codexHome: join(home, '.codex'), opencode: installOpencode(home) }
}
