import type { SessionOption } from '../../../shared/app-state.js'
import { changeDetector } from '../../../shared/change-detector.js'
import { optionLabel, optionValueLabel } from '../../../shared/option-words.js'
import type { VendorId } from '../../../shared/sessions.js'
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import { type Choice, createChoiceSelect } from '../choice-select.js'
import { group, redraw } from '../controls.js'
import type { SetupPage } from '../setup-page.js'

/** A vendor's default model and session options. `report` receives the error text of a refused change, or "". */
export function createSessionChoices(page: SetupPage, vendor: VendorId, report: (text: string) => void) {
  const reporter = (name: string) => (reason: string) => report(reason && `${name} 변경 실패 · ${reason}`)
  const model = createChoiceSelect('기본 모델', (value) => window.setup.setModel(vendor, value), reporter('모델'))
  const optionLine = el('div', 'options')
  const optionSelects = new Map<string, ReturnType<typeof createChoiceSelect>>()
  const optionsChanged = changeDetector()
  /** The list is requested once each time it is missing: an account change clears it. */
  let asked = false

  function fillModels({ current, options }: Pick<SessionOption, 'current' | 'options'>) {
    const choices = options.map(({ value, name }): Choice => [value, name || value])
    // No real model may look selected while none is saved.
    model.fill(options.some(({ value }) => value === current) ? choices : [['', '어댑터 기본'], ...choices], current)
  }

  async function syncModels() {
    const known = page.state().models[vendor]
    if (known?.options.length) {
      asked = false
      return fillModels(known)
    }
    if (asked) return
    asked = true
    model.disable('모델 불러오는 중…')
    const answer = await answerOf(window.setup.listModels(vendor))
    if (!asked) return
    if (answer.ok && answer.options.length) fillModels(answer)
    else model.disable('모델 목록 없음')
  }

  function optionField(option: SessionOption) {
    const name = optionLabel(option)
    const select = createChoiceSelect(name, (value) => window.setup.setOption(vendor, option.id, value), reporter(name))
    optionSelects.set(option.id, select)
    return group('label', '', el('span', 'sub', name), select.element)
  }

  function syncOptions(options: SessionOption[]) {
    if (optionsChanged(options.map(({ id }) => id))) redraw(optionLine, ...options.map(optionField))
    for (const option of options) {
      const choices = option.options.map((choice): Choice => [choice.value, optionValueLabel(option, choice)])
      optionSelects.get(option.id)?.fill(choices, option.current)
    }
  }

  return {
    modelSelect: model.element,
    optionLine,
    /** While the vendor is not usable, nothing is shown and no agent is started to list its models. */
    sync(usable: boolean) {
      model.element.hidden = !usable
      if (usable) void syncModels()
      else asked = false
      const options = usable ? page.state().sessionOptions[vendor] : []
      syncOptions(options?.filter(({ id }) => id !== 'model') ?? [])
    },
  }
}
