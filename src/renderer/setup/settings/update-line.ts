/*
 * Turns the update status into one line of text and at most one button for it. The checks run in
 * order of precedence: a running phase wins over an available version, and that wins over the idle
 * texts. Each action carries its own busy and failure wording, so the caller needs no knowledge of
 * the case.
 */
import type { UpdateStatus } from '../../../shared/app-state.js'

export interface UpdateLine {
  text: string
  action?: { label: string; busy: string; failure: string }
}

const install = (label: string) => ({
  label,
  busy: '설치 확인 중…',
  failure: '설치 요청에 실패했어요. 다시 시도해 주세요.',
})
const openStore = (purpose: string) => ({
  label: `Store에서 ${purpose}`,
  busy: 'Store 여는 중…',
  failure: `Store를 열지 못했어요. Microsoft Store 앱에서 직접 ${purpose}해 주세요.`,
})

/** The update status in the About tab, and the one action that it offers. */
export function updateLine(status: UpdateStatus | null, appVersion: string): UpdateLine {
  if (!status) return { text: '' }
  const { phase, available, store, error, notes, latest } = status
  const version = `새 버전 ${status.version}`
  const upToDate = `최신 버전이에요 (${appVersion})`
  // A missing percent counts as 0, and 41.6 is shown as 42%.
  if (phase === 'downloading') return { text: `${version} 내려받는 중… ${Math.round(status.percent ?? 0)}%` }
  if (phase === 'confirming') return { text: '설치 확인 창을 표시하고 있어요.' }
  if (phase === 'installing') return { text: `${version} 설치를 위해 다시 시작해요.` }
  if (phase === 'ready') {
    return { text: error || `${version} 준비됐어요. 설치하면 앱이 다시 시작돼요.`, action: install('지금 설치') }
  }
  // Tested before the plain available case, because a Store build gets a button that opens the
  // Store and not one that installs.
  if (available && store) {
    return { text: `${version}이 Microsoft Store에 나왔어요 (지금 ${appVersion})`, action: openStore('업데이트') }
  }
  if (available) return { text: error || (notes ? `${version} · ${notes}` : version), action: install('지금 업데이트') }
  if (store) {
    const automatic = 'Microsoft Store가 자동으로 업데이트해요'
    // Without latest the text does not claim that the version is current; it just names the
    // installed one.
    const text = latest ? `${upToDate} · ${automatic}` : `${automatic} (${appVersion})`
    return { text: error ? `Store 최신 버전 확인 실패 · ${error}` : text, action: openStore('확인') }
  }
  return { text: error ? `업데이트 확인 실패 · ${error}` : upToDate }
}
