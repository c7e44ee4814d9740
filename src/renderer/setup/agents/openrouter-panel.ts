/*
 * Builds the OpenRouter part of the agents tab: the account and key block, and a picker for the
 * model that the OpenCode session uses. A call to the panel's `sync` goes to the picker first and
 * then to the account block. Both read `page.state()` afresh, and each has its own change detector
 * that ends the call when its inputs are the same. Changes go out through `window.setup`; the
 * picker keeps no copy of the chosen model and reads it back from the state. Picker and keys share
 * one status line, so a later message replaces an earlier one.
 */
import type { OpenRouterAccountsState } from '../../../shared/accounts.js'
import { changeDetector } from '../../../shared/change-detector.js'
import { normalizeOpenRouterSlug } from '../../../shared/openrouter.js'
import { KEY_PAGES } from '../../../shared/product-constants.js'
import type { Result } from '../../../shared/result.js'
import { answerOf } from '../../shared/answer-of.js'
import { el, setText } from '../../shared/elements.js'
import { createChoiceSelect } from '../choice-select.js'
import { banner, busyButton, buttons, field, group, hint, statusLine } from '../controls.js'
import type { SetupPage } from '../setup-page.js'
import { accountsText, createKeyAccounts, keyPageButton } from './key-accounts.js'
import { openRouterChoices } from './openrouter-choices.js'

/** Chooses the OpenRouter model of the OpenCode session: from a searchable list, or by its slug. */
function createModelPicker(page: SetupPage, status: HTMLElement) {
  // Ids from the last successful load of the full list. A failed load leaves them in place, and
  // until the first load only the verified ids of the state are offered.
  let fullList: string[] = []
  const count = el('span', 'sub')
  const changed = changeDetector()
  const currentModel = () => page.state().models.opencode?.current
  // An empty reason stays empty, so a success clears the line instead of leaving the prefix alone
  // on it.
  const report = (reason: string) => setText(status, reason && `모델 변경 실패 · ${reason}`)
  /** Without a key OpenCode would keep the choice, and quietly run another model. */
  function save(model: string): Promise<Result> {
    // An `activeId` that matches no account counts as having no key, so the id is looked up in the
    // list and not just tested for being set.
    const { accounts, activeId } = page.state().openrouter
    if (accounts.some(({ id }) => id === activeId)) return window.setup.setModel('opencode', model)
    return Promise.resolve({ ok: false, error: 'OpenRouter 키를 먼저 등록해 주세요.' })
  }
  // The empty value belongs to the '모델 선택' entry that `sync` adds when no model is chosen. It
  // counts as a success without a call, so the placeholder never reaches `setModel`.
  const select = createChoiceSelect(
    'OpenRouter 기본 모델',
    async (value) => (value ? save(value) : { ok: true }),
    report,
  )

  const search = field('모델 검색 (예: deepseek, gpt, claude)', { type: 'search', name: 'OpenRouter 모델 검색' })
  search.addEventListener('input', sync)
  const apply = busyButton('적용', 'primary', async () => {
    // With nothing typed, a model that the list only preselects could otherwise never be chosen: it emits no `change`.
    const proposed = select.element.value === currentModel() ? '' : select.element.value
    // A typed slug wins over the list. If the current model belongs to another provider and the
    // list preselects the default, `proposed` is that default and gets saved. If the list shows
    // the current model, `proposed` is empty, and an empty slug field leads to the message below.
    const model = normalizeOpenRouterSlug(slug.value) || proposed
    if (!model) return setText(status, `모델 slug를 입력해 주세요. (예: ${page.state().openrouter.defaultModel})`)
    // Only the button is blocked during the save, not the field. Text typed in the meantime
    // differs from `typed` and is kept.
    const typed = slug.value
    const answer = await answerOf(save(model))
    report(answer.ok ? '' : answer.error || '응답이 없어요')
    if (answer.ok && slug.value === typed) slug.value = ''
  })
  const slug = field('직접 입력(author/slug)', { submit: apply })
  const loadAll = busyButton('전체 목록', '', async () => {
    const answer = await answerOf(window.setup.openrouterModels())
    setText(status, answer.ok ? '' : answer.error || '모델 목록을 불러오지 못했어요.')
    if (answer.ok) fullList = answer.models.map(({ id }) => id)
    sync()
  })

  function sync() {
    const { verified, defaultModel } = page.state().openrouter
    // The detector compares this object, so each input of the select has to be in it, or the
    // select would go stale. An id in both lists appears once, because `openRouterChoices` keys
    // the ids by their normalized slug.
    const models = { ids: [...verified, ...fullList], current: currentModel(), defaultModel, search: search.value }
    if (!changed(models)) return
    const { choices, chosen, total } = openRouterChoices(models)
    count.textContent = `${choices.length}개`
    // `total` counts the models before the search. With 300 models and no match the text is '검색 결과
    // 없음'; with no models at all it is '모델 목록 없음'.
    if (!choices.length) select.disable(total ? '검색 결과 없음' : '모델 목록 없음')
    else select.fill(chosen ? choices : [['', '모델 선택'], ...choices], chosen)
  }

  return {
    element: group(
      'div',
      'captioned',
      el('span', 'caption', 'OpenRouter 모델 (opencode 세션)'),
      group('div', 'fields', search, count),
      group('div', 'fields', select.element, slug, apply, loadAll),
    ),
    sync,
  }
}

/** The OpenRouter keys and model. They run inside the OpenCode session, so there is no check and no login here. */
export function createOpenRouterPanel(page: SetupPage) {
  const summary = statusLine('summary', el('b', null, 'OpenRouter'))
  const top = el('div')
  const changed = changeDetector()
  const keys = createKeyAccounts<OpenRouterAccountsState['accounts'][number]>({
    aliasPlaceholder: '별칭',
    aliasRequired: true,
    keyPlaceholder: 'sk-or- 키 붙여넣기',
    note: ({ maskedKey }) => el('span', 'sub', maskedKey),
    save: (action) => window.setup.openrouterSave(action),
  })
  const picker = createModelPicker(page, keys.status)
  const body = group(
    'div',
    'fold-body',
    el('h3', null, 'OpenRouter 키 (같은 OpenCode 세션에서 실행)'),
    top,
    keys.list,
    keys.addRow,
    picker.element,
    keys.status,
    buttons(keyPageButton(KEY_PAGES.openrouter)),
    hint(
      '키는 이 앱 폴더에 계정별로 저장하고, 활성 계정 키만 opencode 자식 프로세스에 OPENROUTER_API_KEY 로 넘겨요. 목록에는 앞 7자+길이만 보여요.',
    ),
  )

  return {
    element: group('details', 'panel', summary.element, body),
    sync() {
      // This comes before the early return, since a new model with unchanged accounts must still
      // reach the select.
      picker.sync()
      const { accounts, activeId, error } = page.state().openrouter
      if (!changed(accounts, activeId, error)) return
      keys.draw(accounts, activeId)
      // An empty error leaves the line alone, because it may hold a message of the picker.
      if (error) keys.status.textContent = error
      if (!accounts.length) {
        summary.set('warn', '계정을 등록해 주세요')
        const detail =
          '별칭과 sk-or- 키를 넣으면 계정으로 저장돼요. 등록한 키는 opencode 세션에 OPENROUTER_API_KEY 로 넘어가요.'
        return top.replaceChildren(banner('warn', 'OpenRouter 키를 등록해 주세요', detail))
      }
      // Accounts can exist while none matches `activeId`. The banner then warns and shows no
      // masked key.
      const active = accounts.find(({ id }) => id === activeId)
      const text = accountsText(accounts.length, active)
      summary.set('ok', text)
      top.replaceChildren(
        banner(active ? 'ok' : 'warn', 'OpenRouter 계정', active ? `${text}(${active.maskedKey})` : text),
      )
    },
  }
}
