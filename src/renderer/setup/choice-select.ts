import { changeDetector } from '../../shared/change-detector.js'
import type { Result } from '../../shared/result.js'
import { answerOf } from '../shared/answer-of.js'
import { el, label } from '../shared/elements.js'

export type Choice = readonly [value: string, text: string]

export const optionsOf = (choices: readonly Choice[]) => choices.map(([value, text]) => new Option(text, value))

/**
 * A select that saves each change and reverts when that is refused. `report` receives the error text, or "" on success.
 */
export function createChoiceSelect(
  name: string,
  save: (value: string) => Promise<Result>,
  report: (reason: string) => void,
) {
  const element = el('select')
  label(element, name)
  const choicesChanged = changeDetector()
  let saved = ''
  // A change waits for the agent's running turn; until then the app state still has the old value.
  let waiting = 0

  element.addEventListener('change', async () => {
    const { value } = element
    waiting++
    const answer = await answerOf(save(value))
    waiting--
    if (answer.ok) saved = value
    else if (!waiting) element.value = saved
    report(answer.ok ? '' : answer.error || '응답이 없어요')
  })

  function fill(choices: readonly Choice[], current: string | null) {
    const offered = (value: string | null) => choices.find(([one]) => one === value)?.[0]
    const wanted = waiting ? offered(element.value) : undefined
    // An open list must not be rebuilt under the pointer without need.
    if (choicesChanged(choices)) element.replaceChildren(...optionsOf(choices))
    saved = offered(current) ?? choices[0]?.[0] ?? ''
    if (element.value !== (wanted ?? saved)) element.value = wanted ?? saved
    element.disabled = false
  }

  return {
    element,
    /** Selects `current`, or the first entry when it is not offered. */
    fill,
    /** Shows the reason why there is nothing to choose. */
    disable(text: string) {
      fill([['', text]], '')
      element.disabled = true
    },
  }
}
