/*
 * Builds one radio card for each agent and remembers which is chosen. The choice lives in this
 * closure, starts from the app's current vendor and changes through the radios' change events.
 * Login checks run apart from it, when the owner asks for them, and fill the set of vendors that
 * are logged in. Both paths end in drawBadges(), which derives the badge texts from the choice and
 * that set.
 */
import type { AppState } from '../../../shared/app-state.js'
import type { VendorId } from '../../../shared/sessions.js'
import { byId, el } from '../../shared/elements.js'
import { vendorPicture } from '../../shared/vendor-picture.js'
import { checkAgent } from '../agents/connection-panel.js'
import { group, hint, pill } from '../controls.js'

const CARDS: { vendor: VendorId; name: string; about: string }[] = [
  { vendor: 'claude', name: 'Claude', about: 'Anthropic · 구독 또는 콘솔 과금' },
  { vendor: 'codex', name: 'Codex', about: 'OpenAI · ChatGPT 계정' },
  { vendor: 'opencode', name: 'OpenCode', about: 'Go·Zen API 키 · 터미널 로그인 자동 인식' },
  { vendor: 'quorlix', name: 'Quorlix Tavoni', about: '데이터 수집 및 개선 약관 동의가 필요해요.' },
]

/** The cards from which the user picks an agent. Each shows whether this computer is logged in to it. */
export function createVendorCards({ vendor: first, quorlix }: Pick<AppState, 'vendor' | 'quorlix'>) {
  // A stored choice of quorlix on a computer that does not support it would select a disabled
  // radio, so claude takes its place.
  let chosen = first === 'quorlix' && !quorlix.supported ? 'claude' : first
  let probed = false
  const loggedIn = new Set<VendorId>()

  const cards = CARDS.map(({ vendor, name, about }) => {
    const free = vendor === 'quorlix'
    const disabled = free && !quorlix.supported
    const radio = Object.assign(el('input'), { type: 'radio', name: 'vendor', checked: vendor === chosen, disabled })
    radio.addEventListener('change', () => {
      chosen = vendor
      drawBadges()
    })
    const badge = pill(free ? '무료 제공' : '', 'ok')
    const head = group('span', 'name', vendorPicture(vendor), el('b', null, name), badge)
    const element = group(
      'label',
      'card vendor-card',
      radio,
      head,
      el('span', 'sub', about),
      free && hint('Apple Silicon 전용'),
    )
    return { vendor, radio, badge, element }
  })
  // The quorlix card is left out: its badge keeps its fixed text, and no login is checked for it.
  const programs = cards.filter(({ vendor }) => vendor !== 'quorlix')
  byId('vendorCards').append(...cards.map(({ element }) => element))

  function drawBadges() {
    for (const { vendor, badge } of programs) {
      // Logged in and chosen gives '로그인됨 · 선택됨'; neither gives '선택 사항'.
      const words = [loggedIn.has(vendor) && '로그인됨', vendor === chosen && '선택됨']
      badge.textContent = words.filter(Boolean).join(' · ') || '선택 사항'
      badge.className = loggedIn.has(vendor) ? 'pill brand' : 'pill'
    }
  }
  drawBadges()

  return {
    chosen: () => chosen,
    /** Runs once per page. A program that hangs does not delay the others' badges. */
    probeLogins() {
      if (probed) return
      // Set before the checks start, so coming back to the step while they run starts no second
      // round.
      probed = true
      for (const { vendor } of programs) {
        void checkAgent(vendor).then(({ code }) => {
          // Any other code leaves the card without the login mark and reports no error here; the
          // card can still be chosen.
          if (code === 'ok') loggedIn.add(vendor)
          drawBadges()
        })
      }
    },
  }
}
