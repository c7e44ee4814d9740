import { inputType, isPasswordInput } from './screen-gate.js'
import { type ScreenGuard, type Stop, UNDER_LIST } from './screen-guard.js'
import type { ScreenPage } from './screen-page.js'
import {
  IS_EDITING_FN,
  PLACE_CARET_FN,
  SELECT_OPTION_FN,
  SET_VALUE_FN,
  TAKE_FOCUS_FN,
  TYPED_INTO_SCRIPT,
  UNTYPED_FN,
} from './screen-page-scripts.js'
import type { ScreenTarget } from './screen-view.js'

/** Segments, sliders and pickers ignore inserted text, and a wrong one empties a number field. */
const VALUE_INPUT_TYPES = ['date', 'datetime-local', 'time', 'month', 'week', 'range', 'color', 'number']
const PASSWORD_REFUSAL = { refused: '비밀번호는 입력하지 않아요. 사용자가 직접 입력하게 안내하세요.' }

/** The field's value afterwards, where it is known. */
export interface Filled {
  name: string
  value?: string
  label?: string
}

/** Awaited before every change of the page; by throwing it stops the input there. */
type BeforeMutation = () => Promise<void>

/** Puts values into fields, without waiting for the page afterwards. */
export function createScreenInputs(page: ScreenPage, guard: ScreenGuard) {
  async function setByScript(
    { node, name }: ScreenTarget,
    script: string,
    ...wanted: unknown[]
  ): Promise<Stop | Filled> {
    const { error, ...kept } = await page.callOnNode<Omit<Filled, 'name'> & { error?: string }>(node, script, ...wanted)
    return error ? { refused: error } : { name, ...kept }
  }

  async function typeByKeyboard(target: number, text: string, clear: boolean, beforeMutation?: BeforeMutation) {
    const isEditing = !clear && (await page.callOnNode<boolean>(target, IS_EDITING_FN))
    const stop = isEditing ? null : await guard.click(target)
    if (stop && stop !== UNDER_LIST) return stop
    // An open list closes when its field loses the focus. It may also have taken the click after the last look.
    const hasFocus = await page.callOnNode<boolean | null>(target, TAKE_FOCUS_FN)
    if (stop && !hasFocus) return stop
    const focused = hasFocus === false ? null : await page.findNode(TYPED_INTO_SCRIPT)
    if (typeof focused !== 'number') return { refused: await page.callOnNode<string>(target, UNTYPED_FN) }
    const chains = await guard.describe(focused)
    if (chains.some(isPasswordInput)) return PASSWORD_REFUSAL
    const reserved = await guard.checkNode(focused, chains)
    if (reserved) return reserved
    const hasOneLine = await page.callOnNode<boolean>(focused, PLACE_CARET_FN, clear, isEditing)
    if (!text && !clear) return null
    await beforeMutation?.()
    // A lone line break inserted into a one-line field submits its form, past the check of Enter.
    const isBreak = hasOneLine && /^[\r\n]+$/.test(text)
    if (text) await page.send('Input.insertText', { text: isBreak ? ' ' : text })
    else await page.keyPress('Backspace')
    // Some editors leave it before a line break at the end.
    if (/[\r\n]$/.test(text)) await page.callOnNode(focused, PLACE_CARET_FN, false)
    return null
  }

  return {
    async type(
      target: ScreenTarget,
      text: string,
      clear: boolean,
      beforeMutation?: BeforeMutation,
    ): Promise<Stop | Filled> {
      const { node, name } = target
      const chains = await guard.describe(node)
      if (chains.some(isPasswordInput)) return PASSWORD_REFUSAL
      const stop = await guard.checkNode(node, chains)
      if (stop) return stop
      await beforeMutation?.()
      if (VALUE_INPUT_TYPES.includes(inputType(chains[0] ?? []))) {
        // Without a click: a slider would jump to it.
        const reached = await guard.reach(node)
        return 'x' in reached || reached === UNDER_LIST ? setByScript(target, SET_VALUE_FN, text, clear) : reached
      }
      return (await typeByKeyboard(node, text, clear, beforeMutation)) ?? { name }
    },

    async select(target: ScreenTarget, value: string, beforeMutation?: BeforeMutation): Promise<Stop | Filled> {
      const stop = await guard.checkNode(target.node)
      if (stop) return stop
      await beforeMutation?.()
      return setByScript(target, SELECT_OPTION_FN, value)
    },
  }
}
