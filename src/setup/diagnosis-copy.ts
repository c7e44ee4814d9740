import type { DiagnosisCopy } from '../shared/diagnosis.js'
import { CLAUDE_INSTALL_ORIGIN, OPENCODE_INSTALL_ORIGIN } from '../shared/product-constants.js'

const UNKNOWN: DiagnosisCopy = {
  code: 'unknown',
  title: '알 수 없는 문제가 있어요',
  detail: '다시 확인하고, 계속 실패하면 문제 해결 프롬프트를 복사해 주세요.',
  actions: ['recheck', 'prompt'],
}

export const DIAGNOSIS_COPY: readonly DiagnosisCopy[] = [
  { code: 'ok', title: '연결됐어요', detail: '{label} 준비가 끝났어요.', actions: [] },
  {
    code: 'login_required',
    title: '{label} 로그인이 필요해요',
    detail: '이 컴퓨터에 {label} 로그인이 없어요. 아래 버튼으로 브라우저에서 로그인하면 자동으로 이어져요.',
    actions: ['login'],
  },
  {
    code: 'binary_missing',
    title: '{label} 구성 요소를 찾을 수 없어요',
    detail:
      '실행 파일이 없어요. 앱을 다시 설치하거나, 문제 해결 프롬프트를 복사해 내 Claude나 Codex에 붙여 넣으면 해결 방법을 안내받을 수 있어요.',
    actions: ['recheck', 'prompt', 'install'],
  },
  {
    code: 'spawn_failed',
    title: '{label} 연결이 필요해요',
    detail:
      '이 컴퓨터에서 {label}를 시작하지 못했어요. 다시 로그인하면 대부분 해결돼요. 계속 실패하면 문제 해결 프롬프트를 복사해 주세요.',
    actions: ['login', 'recheck', 'prompt'],
  },
  {
    code: 'handshake_timeout',
    title: '{label}가 응답하지 않아요',
    detail: '제때 준비되지 않았어요. 다시 확인해 주세요.',
    actions: ['recheck', 'prompt'],
  },
  {
    code: 'handshake_failed',
    title: '{label} 연결 테스트에 실패했어요',
    detail: '에이전트가 세션을 열지 못했어요. 로그인 상태를 확인하고 다시 시도해 주세요.',
    actions: ['recheck', 'login', 'prompt'],
  },
  {
    code: 'login_failed',
    title: '로그인이 끝나지 않았어요',
    detail: '브라우저 로그인이 확인되지 않았어요. 다시 시도해 주세요.',
    actions: ['login', 'prompt'],
  },
  { code: 'cancelled', title: '로그인을 취소했어요', detail: '다시 시도할 수 있어요.', actions: ['login'] },
  UNKNOWN,
]

/** OpenCode is connected with a key or in the terminal, not with a browser login. */
export const OPENCODE_COPY: readonly DiagnosisCopy[] = [
  {
    code: 'login_required',
    title: 'OpenCode 연결이 필요해요',
    detail: 'API 키를 계정으로 등록하거나, 터미널에서 `opencode auth login` 으로 로그인해 주세요.',
    actions: ['login'],
  },
  {
    code: 'binary_missing',
    title: 'OpenCode를 찾을 수 없어요',
    detail: '실행 파일이 없어요. 아래 설치 명령을 실행한 뒤 다시 확인해 주세요.',
    actions: ['recheck', 'install', 'prompt'],
  },
  {
    code: 'spawn_failed',
    title: 'OpenCode를 시작하지 못했어요',
    detail:
      '실행 파일은 있지만 이 컴퓨터에서 시작하지 못했어요. 설치를 다시 하고, 계속 실패하면 문제 해결 프롬프트를 복사해 주세요.',
    actions: ['recheck', 'install', 'prompt'],
  },
]

/** A line for the user to copy; the app never runs it. */
export function installCommand(vendor: unknown, platform: string = process.platform): string | null {
  const isWindows = platform === 'win32'
  if (vendor === 'claude') {
    return isWindows
      ? `irm ${CLAUDE_INSTALL_ORIGIN}/install.ps1 | iex`
      : `curl -fsSL ${CLAUDE_INSTALL_ORIGIN}/install.sh | bash`
  }
  if (vendor !== 'opencode') return null
  // A package manager for scripts would install a .cmd wrapper, which the app can't start.
  return isWindows ? 'choco install opencode' : `curl -fsSL ${OPENCODE_INSTALL_ORIGIN}/install | bash`
}

/** The setup window's text for a code, and the buttons that it offers. */
export function describeDiagnosis(code: unknown, label: string, vendor: unknown): DiagnosisCopy {
  const table = vendor === 'opencode' ? [...OPENCODE_COPY, ...DIAGNOSIS_COPY] : DIAGNOSIS_COPY
  const copy = table.find((entry) => entry.code === code) ?? UNKNOWN
  return {
    code: copy.code,
    title: copy.title.replaceAll('{label}', label),
    detail: copy.detail.replaceAll('{label}', label),
    actions: copy.actions.filter((action) => action !== 'install' || installCommand(vendor)),
  }
}
