/*
 * Ties the theme lists and two switches to the page's state in both directions. sync() copies the
 * state into the controls, and the handlers from saveOnChange() send the user's changes. The set
 * `saving` keeps these apart: sync() leaves a control in it alone until its request is answered. A
 * refusal then calls sync() to bring the stored value back.
 */
import type { Result } from '../../../shared/result.js'
import { THEME_PREFERENCES, type ThemePreference } from '../../../shared/theme.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId } from '../../shared/elements.js'
import { whileBusy } from '../../shared/while-busy.js'
import { optionsOf } from '../choice-select.js'
import type { SetupPage } from '../setup-page.js'

const THEME_LABEL: Record<ThemePreference, string> = { system: '시스템 설정 따르기', light: '라이트', dark: '다크' }

/** The general settings: themes, computer tools and automatic review. */
export function createGeneralTab(page: SetupPage) {
  const themes = (['wrenfield', 'controls'] as const).map((target) => ({
    target,
    select: byId(`${target}Theme`, HTMLSelectElement),
  }))
  const computerUse = byId('computerUse', HTMLInputElement)
  const autoReview = byId('autoReview', HTMLInputElement)
  /** Controls whose request runs keep the user's choice until it is answered. */
  const saving = new Set<HTMLElement>()

  function sync() {
    const state = page.state()
    for (const { target, select } of themes) {
      if (!saving.has(select) && select.value !== state.theme[target]) select.value = state.theme[target]
    }
    const { supported, enabled } = state.computerUse
    // The disabled flag is guarded as well, so a sync in between does not enable a switch that
    // whileBusy() holds.
    if (!saving.has(computerUse)) {
      computerUse.checked = enabled
      computerUse.disabled = !supported
    }
    byId('computerHint').hidden = !supported
    byId('computerUnsupported').hidden = supported
    // Only an explicit false turns the switch off; an absent value counts as on.
    if (!saving.has(autoReview)) autoReview.checked = state.autoReview !== false
  }

  function saveOnChange(
    control: HTMLInputElement | HTMLSelectElement,
    alertId: string,
    what: string,
    save: () => Promise<Result>,
  ) {
    const alert = byId(alertId)
    control.addEventListener('change', async () => {
      alert.textContent = ''
      saving.add(control)
      const answer = await whileBusy(control, () => answerOf(save()))
      // Must precede sync() below, which would otherwise skip this control and leave the refused
      // value standing.
      saving.delete(control)
      // After success the control already shows the new choice, so nothing is redrawn.
      if (answer.ok) return
      sync()
      // `what` carries its Korean object particle, as in '화면 테마를', so that it fits this sentence.
      alert.textContent = answer.error || `${what} 바꾸지 못했어요. 다시 시도해 주세요.`
    })
  }

  for (const { target, select } of themes) {
    select.append(...optionsOf(THEME_PREFERENCES.map((value) => [value, THEME_LABEL[value]])))
    // selectedIndex finds the value only if the list holds just these options in the order of
    // THEME_PREFERENCES. An index of -1, for no selection, falls back to 'system'.
    saveOnChange(select, 'themeAlert', '화면 테마를', () =>
      window.setup.setTheme(target, THEME_PREFERENCES[select.selectedIndex] ?? 'system'),
    )
  }
  saveOnChange(computerUse, 'computerAlert', '컴퓨터 도구 설정을', () => window.setup.computerUse(computerUse.checked))
  saveOnChange(autoReview, 'reviewAlert', '자동 검수 설정을', () => window.setup.autoReview(autoReview.checked))

  return { sync }
}
