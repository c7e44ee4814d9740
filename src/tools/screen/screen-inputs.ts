import { inputType, isPasswordInput } from './screen-gate.js'
import { type ScreenGuard, type Stop, UNDER_LIST } from './screen-guard.js'
import type { ScreenPage } from './screen-page.js'
import {
  FOCUSED_VALUE_FN,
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
  /** The list holds another value than the chosen one. */
  isReset?: true
}

const essence = (written: string) => written.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')

const digitsOf = (written: string) => written.replace(/\D/g, '')

/** A field may write a value in its own way, such as 1,500원 for 1500. With further digits it is another value. */
const holds = (value: string, text: string) =>
  essence(value).includes(essence(text)) && digitsOf(value) === digitsOf(text)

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

  const untyped = async (node: number) => ({ refused: await page.callOnNode<string>(node, UNTYPED_FN) })

  /** Finds the field that takes a text for an element, and gives it the focus. */
  async function focusField(target: number, isEditing: boolean): Promise<Stop | { field: number }> {
    const stop = isEditing ? null : await guard.click(target)
    if (stop && stop !== UNDER_LIST) return stop
    // An open list closes when its field loses the focus. It may also have taken the click after the last look.
    const hasFocus = await page.callOnNode<boolean | null>(target, TAKE_FOCUS_FN)
    if (stop && !hasFocus) return stop
    const field = hasFocus === false ? null : await page.findNode(TYPED_INTO_SCRIPT)
    if (typeof field !== 'number') return untyped(target)
    const chains = await guard.describe(field)
    if (chains.some(isPasswordInput)) return PASSWORD_REFUSAL
    return (await guard.checkNode(field, chains)) ?? { field }
  }

  async function typeByKeyboard(
    target: number,
    text: string,
    clear: boolean,
    beforeMutation?: BeforeMutation,
  ): Promise<Stop | Pick<Filled, 'value'>> {
    // Another click would close the field's list, or end the bold type that was chosen for the next letters.
    const isEditing = await page.callOnNode<boolean>(target, IS_EDITING_FN)
    const focused = await focusField(target, isEditing)
    if (!('field' in focused)) return focused
    const { field } = focused
    const placeCaret = (selectsAll: boolean) =>
      page.callOnNode<{ hasOneLine: boolean; value?: string }>(field, PLACE_CARET_FN, selectsAll, isEditing)
    const { hasOneLine, value: before } = await placeCaret(clear)
    if (!text && !clear) return {}
    await beforeMutation?.()
    if (!text) {
      // In an empty field it would remove the last of the choices in front of it.
      if (before !== '') await page.keyPress('Backspace')
      return {}
    }
    // A lone line break inserted into a one-line field submits its form, past the check of Enter.
    const inserted = hasOneLine && /^[\r\n]+$/.test(text) ? ' ' : text
    await page.insertText(inserted)
    // Some editors leave the caret before a line break at the end.
    if (/[\r\n]$/.test(text)) await placeCaret(false)

    const read = () => page.callOnNode<string | undefined>(field, FOCUSED_VALUE_FN).catch(() => undefined)
    let value = await read()
    if (before && value && clear && !holds(value, text)) {
      // Some masks mix a new value with the old one, unless that is deleted first.
      await placeCaret(true)
      await page.keyPress('Backspace')
      await page.insertText(inserted)
      value = await read()
    }
    if (value === undefined || (clear ? holds(value, text) : value !== before && holds(value, before + text))) return {}
    return value && value === before ? untyped(field) : { value }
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
      return { name, ...(await typeByKeyboard(node, text, clear, beforeMutation)) }
    },

    async select(target: ScreenTarget, value: string, beforeMutation?: BeforeMutation): Promise<Stop | Filled> {
      const stop = await guard.checkNode(target.node)
      if (stop) return stop
      await beforeMutation?.()
      return setByScript(target, SELECT_OPTION_FN, value)
    },
  }
}
