import { CODEX_MIN_VERSION } from '../sessions/executables/vendor-binary.js'
import { PLATFORM_LABEL } from '../shared/platform-label.js'
import { fieldsOf, isRecord, listOf } from '../shared/read-value.js'
import { VENDORS, type VendorId } from '../shared/sessions.js'
import { describeDiagnosis, installCommand } from './diagnosis-copy.js'
import { maskHome, maskPersonal } from './mask-personal.js'

interface Situation {
  appVersion: string
  vendor: VendorId
  /** As the page has stored them: any field may be missing. */
  diagnosis?: unknown
  handshake?: unknown
  platform?: string
  arch?: string
  homedir?: string
}

const asText = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')

/** The differences between the vendors. `tool` is the name under which OpenCode is installed. */
function vendorFacts(vendor: VendorId, platform: string, tool: string) {
  const install = `\`${installCommand(vendor, platform)}\``
  if (vendor === 'claude') {
    return {
      status: 'claude auth status --json',
      expected: '`"loggedIn": true`',
      login: 'claude auth login',
      install: `Claude Code가 없으면 ${install} 명령으로 설치할 수 있어요. 앱은 자기 폴더에 든 Claude Agent SDK 실행 파일도 쓸 수 있어서, 설치하지 않아도 동작해야 해요.`,
      runs: 'Claude Agent SDK가 Claude Code 실행 파일을 하위 프로세스로 띄우고 세션을 열어요.',
      source:
        '설치된 Claude Code가 있으면 그것을, 없으면 앱에 든 SDK 실행 파일을 써요. 설치된 것이 앱에 든 것보다 오래됐으면 최신 모델을 쓰려고 건너뛰어요(설치된 도구의 문제가 아니에요).',
    }
  }
  if (vendor === 'opencode') {
    return {
      status: `${tool} auth list`,
      expected: '"OpenCode Go" 또는 "OpenCode Zen"',
      login: `${tool} auth login`,
      install:
        platform === 'win32'
          ? `WSL을 권장해요. ${install} 명령으로 설치하면 앱이 스스로 찾지만, 스크립트 패키지 관리자로 전역 설치한 opencode.cmd는 앱이 실행하지 못할 수 있어요.`
          : `${install} 명령으로 설치하거나, Homebrew에서 OpenCode 프로젝트의 tap에 있는 opencode를 설치해요.`,
      runs: `사용자가 설치한 OpenCode를 ACP 모드(${tool} acp)의 하위 프로세스로 띄우고 ACP로 세션을 열어요.`,
      source: `앱에서 사용 중인 계정의 키만 OPENCODE_API_KEY로 넘겨요. 앱에 계정이 없으면 도구 자체의 로그인(${tool} auth login)을 그대로 써요. 버전 1과 2 모두 같아요.`,
    }
  }
  return {
    status: 'codex login status',
    expected: '"Logged in"',
    login: 'codex login',
    install: '앱은 보통 자기 폴더에서 Codex 실행 파일을 찾아요. 없으면 앱을 다시 설치하거나 Codex CLI를 설치해요.',
    runs: 'codex app-server를 하위 프로세스로 띄우고 JSON-RPC로 세션(스레드)을 열어요.',
    source: `최신 모델을 쓰려고 설치된 Codex CLI, 앱이 패키지 레지스트리에서 받은 최신 Codex, 앱에 든 Codex 플랫폼 패키지 가운데 버전이 가장 높은 것을 써요. ${CODEX_MIN_VERSION}보다 낮은 설치본은 쓰지 않아요. 로그인은 앱 전용 프로필(CODEX_HOME)을 쓰고, ${
      platform === 'win32'
        ? '터미널에서 로그인했어도 앱의 설정 창에서 따로 로그인해야 해요.'
        : '홈 폴더에 개인 Codex 로그인이 있으면 자동으로 이어받아요.'
    }`,
  }
}

/** The text that a user pastes into another agent, which can then repair the connection. */
export function buildSelfHealPrompt(situation: Situation): string {
  const { appVersion, vendor, handshake, homedir, platform = process.platform, arch = process.arch } = situation
  const diagnosis = fieldsOf(situation.diagnosis)
  const binary = fieldsOf(diagnosis.binary)
  const { label } = VENDORS[vendor]
  const path = (value: unknown) => maskHome(asText(value), homedir)
  const words = (value: unknown) => maskPersonal(asText(value), homedir)

  const command = binary.ok ? [binary.command, ...listOf(binary.args)].map(path).join(' ') : ''
  const tool = (command && asText(binary.command).split(/[\\/]/).at(-1)) || 'opencode'
  const facts = vendorFacts(vendor, platform, tool)
  const skipped = listOf(binary.skipped)
    .map(fieldsOf)
    .map((entry) => `${path(entry.path)} (${words(entry.reason)})`)

  function loginState({ auth } = diagnosis) {
    if (!isRecord(auth)) return '확인 못 함'
    return auth.loggedIn ? `로그인됨(${words(auth.method) || '방식 미상'})` : '로그인 안 됨'
  }
  function testOutcome({ ok, ms, code, error }: Record<string, unknown>) {
    if (ok) return `성공(${asText(ms)}ms)`
    return [`실패 ${words(code) || 'unknown'}`, words(error)].filter(Boolean).join(' · ')
  }
  const section = (heading: string, items: (string | false)[]) =>
    [`## ${heading}`, ...items.filter(Boolean).map((item) => `- ${item}`)].join('\n')

  return [
    `Wrenfield Desktop ${appVersion} (${PLATFORM_LABEL[platform] ?? platform} ${arch}) 앱이 이 컴퓨터에서 ${label}에 연결하지 못해요. 원인을 찾아서 고쳐 주세요.`,
    section('상황', [
      `앱 진단 결과: ${words(diagnosis.code) || 'unknown'} (${describeDiagnosis(diagnosis.code, label, vendor).title})`,
      `오류 원문: ${words(diagnosis.error) || '없음'}`,
      `앱이 실행하는 ${label} 명령: ${command || '찾지 못함'}`,
      `찾아본 경로: ${listOf(binary.checkedPaths).map(path).join(', ') || '없음'}`,
      `로그인 상태: ${loginState()}`,
      isRecord(handshake) && `연결 테스트: ${testOutcome(handshake)}`,
      skipped.length > 0 && `앱이 건너뛴 실행 파일: ${skipped.join(', ')}`,
    ]),
    section('확인해 볼 것', [
      `터미널에서 \`${facts.status}\` 명령으로 로그인 상태를 확인해요. ${facts.expected} 문구가 보여야 해요.`,
      `로그인이 없으면 \`${facts.login}\` 명령으로 브라우저에서 로그인해요.`,
      facts.install,
    ]),
    section('앱이 하는 일', [
      facts.runs,
      '실행하기 전에 부모 셸의 CLAUDE*, ANTHROPIC_* 환경 변수를 지우고 CLAUDE_CONFIG_DIR만 남겨요.',
      facts.source,
    ]),
    section('목표', ['Wrenfield Desktop을 다시 시작했을 때 설정 창의 "연결 테스트"가 통과해요.']),
  ].join('\n\n')
}
