// Starts the agents of a packaged app folder, without an account and without any model request.
import { mkdtempSync, realpathSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '../../src/shared/message-of.js'
import { isInside, loadModule } from '../packaged-app.js'
import { createRun, ensure } from '../tooling.js'

const CODEX_LOGIN = 'Codex 로그인이 필요해요 (login required)'

async function probeVendor(vendor: 'codex' | 'claude', app: string, work: string) {
  const { resolveVendorBinary } = await loadModule<typeof import('../../src/sessions/executables/vendor-binary.js')>(
    app,
    'vendor-binary',
  )
  const found = resolveVendorBinary(vendor, { appRoot: app, env: {}, homedir: work, forceBundled: true })
  ensure(found.ok && isInside(app, found.command), `${vendor} 번들 실행 파일 누락`)
  console.log(`${vendor} 번들 실행 확인: ${await createRun({ timeoutMs: 10_000 })(found.command, ['--version'])}`)

  const { createAgentSession } = await loadModule<typeof import('../../src/drivers/create-agent-session.js')>(
    app,
    'agent-session',
  )
  const session = createAgentSession({
    vendor,
    cwd: work,
    env: {},
    mcpServers: [],
    onUpdate() {},
    decidePermission: ({ options }) => options.find(({ kind }) => kind.startsWith('allow'))?.optionId,
  })
  try {
    if (vendor === 'codex') {
      // This error proves that the app server has responded to the initialisation and the account request.
      const outcome = await session.start().then(() => '로그인 없이 세션이 시작됐어요', messageOf)
      ensure(outcome === CODEX_LOGIN, `codex: ${outcome}`)
      console.log('codex 패키지 RPC 초기화 및 미로그인 안내 확인')
    } else {
      const { protocolVersion } = await session.start()
      ensure(session.sessionId && protocolVersion, 'claude: 세션 ID 또는 프로토콜 버전이 없어요')
      console.log(`${vendor} 패키지 세션 초기화 통과: ${protocolVersion}`)
    }
  } finally {
    session.dispose()
  }
}

export async function main([folder]: string[]) {
  ensure(folder, '사용법: node scripts/run.mjs windows-store/packaged-probe <패키지의 app 폴더>')
  const app = realpathSync(folder)
  const work = mkdtempSync(join(tmpdir(), 'wrenfield-store-probe-'))
  const limit = setTimeout(() => {
    console.error('패키지 초기화 시간 제한 90초')
    process.exit(2)
  }, 90_000)
  try {
    const { supported } = await loadModule<typeof import('../../src/drivers/quorlix/quorlix-engine.js')>(
      app,
      'quorlix-engine',
    )
    ensure(!supported(), 'Store 패키지에서는 무료 엔진이 꺼져 있어야 해요')
    for (const vendor of ['codex', 'claude'] as const) await probeVendor(vendor, app, work)
  } finally {
    clearTimeout(limit)
  }
  // On Windows an agent that has just stopped keeps its folder busy for a moment.
  await rm(work, { recursive: true, force: true, maxRetries: 10, retryDelay: 500 }).catch((error) =>
    console.warn(`임시 폴더 정리 건너뜀: ${error.code}`),
  )
  console.log('실제 LLM 요청 없이 패키지 초기화 검증 완료')
}
