import { inputType, isPasswordInput } from './screen-gate.js'
import type { ScreenGuard, Stop } from './screen-guard.js'
import type { ScreenPage } from './screen-page.js'
import { SELECT_ALL_FN, SELECT_OPTION_FN, SET_VALUE_FN, TYPED_INTO_SCRIPT, UNTYPED_FN } from './screen-page-scripts.js'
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
    // The text goes to the focused field, and the click may have focused another one than the target.
    const focused = await page.findNode(TYPED_INTO_SCRIPT)
    if (typeof focused !== 'number') return { refused: await page.callOnNode<string>(target, UNTYPED_FN) }
    const chains = await guard.describe(focused)
    if (chains.some(isPasswordInput)) return PASSWORD_REFUSAL
    const stop = await guard.checkNode(focused, chains)
    if (stop) return stop
    if (clear) await page.callOnNode(focused, SELECT_ALL_FN)
    if (!text && !clear) return null
    await beforeMutation?.()
    // A lone line break inserted into a one-line field submits its form, past the check of Enter.
    const isLoneBreak = /^[\r\n]+$/.test(text) && chains[0]?.[0]?.role !== 'textarea'
    if (text) await page.send('Input.insertText', { text: isLoneBreak ? ' ' : text })
    else await page.keyPress('Backspace')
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
      const { centre } = await page.nodeBox(node)
      await beforeMutation?.()
      if (VALUE_INPUT_TYPES.includes(inputType(chains[0] ?? []))) {
        // Without a click: a slider would jump to it.
        return (await guard.checkPoint(centre, node)) ?? setByScript(target, SET_VALUE_FN, text, clear)
      }
      const covered = await guard.click(centre, { target: node })
      return covered ?? (await typeByKeyboard(node, text, clear, beforeMutation)) ?? { name }
    },

    async select(target: ScreenTarget, value: string, beforeMutation?: BeforeMutation): Promise<Stop | Filled> {
      const stop = await guard.checkNode(target.node)
      if (stop) return stop
      await beforeMutation?.()
      return setByScript(target, SELECT_OPTION_FN, value)
    },
  }
}
