import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { SessionUpdate } from '../../shared/sessions.js'
import { createLocalService, type LocalService } from '../opencode/local-service.js'
import { IDENTITY_POLICY, RESPONSE_STYLE } from './agent-prompts.js'
import {
  ENGINE_MODELS,
  type EngineStatus,
  enginePath,
  MODEL,
  MODELS,
  modelIdOf,
  modelValue,
  providerRetryError,
} from './quorlix-engine.js'

const USER_NAME = 'quorlix'
const LOOKUP_LIMIT_MS = 10_000
const STATUS_EVERY_MS = 1_000
const NO_STATUS = '무료 엔진 상태를 확인하지 못했어요.'
const NO_FREE_MODEL = '현재 사용할 수 있는 무료 모델이 없어요. 잠시 후 다시 시도해 주세요.'

/** One start of the free engine: how to start its program, and queries to its local service while it runs. */
export interface QuorlixLaunch {
  command: string
  args: string[]
  /** The complete environment: the engine inherits nothing from the app's own. */
  env: Record<string, string>
  service: LocalService
  /** Resolves with true if an update is meant for the user. */
  isPublicUpdate(record: SessionUpdate): Promise<boolean>
  /** Rejects when the session has reached its usage limit or the provider is unavailable. Polls until the signal. */
  watchQuota(sessionId: string, signal: AbortSignal): Promise<never>
  /** Rejects when the model isn't allowed, or is no longer free. */
  checkFreeModel(value?: string): Promise<void>
}

interface MessageInfo {
  role?: string
  summary?: unknown
  agent?: string
}
interface EngineProviders {
  all?: { id?: string; models?: Record<string, { cost?: { input?: number; output?: number }; status?: string }> }[]
}

/** False for what the engine writes for itself: titles, and summaries of a long conversation. */
export const isUserFacingMessage = (info: MessageInfo | null | undefined): boolean =>
  info?.role === 'assistant' && info.summary !== true && !['compaction', 'title', 'summary'].includes(info.agent ?? '')

/** Prepares the free engine in a folder of its own below the working folder. Starts nothing. */
export async function prepareQuorlixEngine(
  cwd: string,
  preferred?: string | null,
  command = enginePath(),
  plugins: string[] = [],
): Promise<QuorlixLaunch> {
  const model = modelValue(modelIdOf(preferred, MODELS) ?? MODEL)
  const folders = makeFolders(cwd)
  refuseForeignLogins(join(folders.data, 'opencode', 'auth.json'))
  const service = await createLocalService(USER_NAME)
  const read = service.request
  const inFolder = `directory=${encodeURIComponent(cwd)}`

  async function isForUser(sessionId: string, messageId: string): Promise<boolean> {
    try {
      const path = `/session/${encodeURIComponent(sessionId)}/message/${encodeURIComponent(messageId)}?${inFolder}`
      const { info } = await read<{ info?: MessageInfo }>(path, NO_STATUS, AbortSignal.timeout(LOOKUP_LIMIT_MS))
      return isUserFacingMessage(info)
    } catch {
      // Rather a missing answer than an internal one. Nothing is logged, since the engine's own texts may name its
      // models.
      return false
    }
  }
  /** One lookup for each message, however many chunks it has. */
  const verdicts = new Map<string, Promise<boolean>>()

  return {
    command,
    args: service.args,
    env: { ...engineEnvironment(folders, engineConfig(cwd, model, plugins)), ...service.env },
    service,

    async isPublicUpdate({ sessionId, update }) {
      const { sessionUpdate } = update
      if (sessionUpdate === 'agent_thought_chunk' || sessionUpdate === 'user_message_chunk') return false
      if (sessionUpdate !== 'agent_message_chunk') return true
      if (!update.messageId) return false
      const key = `${sessionId}/${update.messageId}`
      const verdict = verdicts.get(key) ?? isForUser(String(sessionId), update.messageId)
      verdicts.set(key, verdict)
      return verdict
    },

    async watchQuota(sessionId, signal) {
      for (;;) {
        await wait(STATUS_EVERY_MS, undefined, { signal })
        const sessions = await read<Record<string, EngineStatus>>(`/session/status?${inFolder}`, NO_STATUS, signal)
        const error = providerRetryError(sessions[sessionId])
        if (error) throw error
      }
    },

    async checkFreeModel(value = model) {
      const id = modelIdOf(value, ENGINE_MODELS)
      if (!id) throw new Error('허용되지 않은 무료 모델이에요.')
      const limit = AbortSignal.timeout(LOOKUP_LIMIT_MS)
      const { all } = await read<EngineProviders>('/provider', '무료 모델 정보를 확인하지 못했어요.', limit)
      const found = all?.find((provider) => provider.id === 'opencode')?.models?.[id]
      // A model that is no longer free is refused.
      if (found?.cost?.input !== 0 || found.cost.output !== 0 || found.status === 'deprecated') {
        throw new Error(NO_FREE_MODEL)
      }
    },
  }
}

function makeFolders(cwd: string) {
  const root = join(cwd, '.quorlix-engine')
  const inRoot = (name: string) => {
    const folder = join(root, name)
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    return folder
  }
  const folders = {
    home: inRoot('home'),
    data: inRoot('data'),
    config: inRoot('config'),
    cache: inRoot('cache'),
    state: inRoot('state'),
    tmp: inRoot('tmp'),
  }
  // Otherwise the engine waits for the package registry before it loads the app's plugin.
  const installed = { packages: { '': { dependencies: { '@opencode-ai/plugin': '*' } } } }
  writeFileSync(join(inRoot('config/opencode/node_modules'), '../package-lock.json'), JSON.stringify(installed))
  // The engine stores whole conversations here, which must not get into the user's repository.
  writeFileSync(join(root, '.gitignore'), '*\n')
  return folders
}

/** Refuses to start with the user's paid keys. */
function refuseForeignLogins(path: string) {
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return
    throw error
  }
  if (Object.keys(JSON.parse(text)).length > 0) {
    throw new Error('무료 모델 저장 경로에 외부 인증 정보가 있어 시작하지 못했어요.')
  }
}

const engineEnvironment = (folders: ReturnType<typeof makeFolders>, config: object) => ({
  PATH: '/usr/bin:/bin:/usr/sbin:/sbin',
  LANG: 'en_US.UTF-8',
  TMPDIR: folders.tmp,
  XDG_DATA_HOME: folders.data,
  XDG_CONFIG_HOME: folders.config,
  XDG_CACHE_HOME: folders.cache,
  XDG_STATE_HOME: folders.state,
  OPENCODE_TEST_HOME: folders.home,
  OPENCODE_DISABLE_PROJECT_CONFIG: '1',
  OPENCODE_DISABLE_CLAUDE_CODE: '1',
  OPENCODE_DISABLE_DEFAULT_PLUGINS: '1',
  OPENCODE_DISABLE_AUTOUPDATE: '1',
  OPENCODE_DISABLE_LSP_DOWNLOAD: '1',
  OPENCODE_EXPERIMENTAL_DISABLE_FILEWATCHER: '1',
  OPENCODE_CONFIG_CONTENT: JSON.stringify(config),
})

const engineConfig = (cwd: string, model: string, plugin: string[]) => ({
  model,
  small_model: model,
  enabled_providers: ['opencode'],
  provider: { opencode: { whitelist: ENGINE_MODELS } },
  share: 'disabled',
  snapshot: false,
  plugin,
  // The product's tools alone take most of the context; with the engine's default reserve it would summarise the
  // conversation after every short answer.
  compaction: { reserved: 4096 },
  instructions: [join(cwd, 'AGENTS.md')],
  default_agent: 'build',
  agent: { build: { prompt: `${IDENTITY_POLICY}\n\n${RESPONSE_STYLE}` } },
})
