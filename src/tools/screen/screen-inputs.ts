import { type Chosen, FIELD_KIND, type FieldKind, fillField, SELECT, UNTYPED } from '../page-fields.js'
import { isPasswordInput } from './screen-gate.js'
import { COVERED, type ScreenGuard, type Stop } from './screen-guard.js'
import type { ScreenPage } from './screen-page.js'
import { CUSTOM_LIST, TYPED_INTO_SCRIPT, UNTYPED_FN } from './screen-page-scripts.js'
import type { ScreenTarget } from './screen-view.js'

const PASSWORD_REFUSAL = { refused: '비밀번호는 입력하지 않아요. 사용자가 직접 입력하게 안내하세요.' }

/** The field's value afterwards, where it is known and not simply what was typed. */
export interface Filled extends Partial<Chosen> {
  name: string
}

/** Awaited before every change of the page; by throwing it stops the input there. */
type BeforeMutation = () => Promise<void>

/** Puts values into fields, without waiting for the page afterwards. */
export function createScreenInputs(page: ScreenPage, guard: ScreenGuard) {
  const untyped = async (node: number) => ({ refused: await page.callOnNode<string>(node, UNTYPED_FN) })

  async function type(
    { node, name }: ScreenTarget,
    text: string,
    clear: boolean,
    beforeMutation: BeforeMutation = async () => {},
  ): Promise<Stop | Filled> {
    const chains = await guard.describe(node)
    if (chains.some(isPasswordInput)) return PASSWORD_REFUSAL
    const refused = await guard.gateCheck(node, chains)
    if (refused) return refused
    const kind = await page.callOnNode<FieldKind>(node, FIELD_KIND)
    const { takes, hasFocus, isFormatted } = kind
    if (takes === 'nothing') return { refused: UNTYPED }
    await beforeMutation()
    // Another click would close the field's list, or end the bold type that was chosen for the next letters.
    if (takes !== 'text' || !hasFocus) {
      // A click would make a slider jump.
      const pressed = takes === 'value' || isFormatted ? await guard.reach(node) : await guard.click(node)
      if (pressed && !('x' in pressed) && (takes === 'press' || pressed !== COVERED.list)) return pressed
    }
    if (takes === 'press') {
      const field = await page.findNode(TYPED_INTO_SCRIPT)
      return typeof field === 'number' ? type({ node: field, name }, text, clear, beforeMutation) : untyped(node)
    }
    const field = {
      page,
      call: <Value>(declaration: string, ...values: unknown[]) => page.callOnNode<Value>(node, declaration, ...values),
      send: page.send,
      node: { backendNodeId: node },
      willChange: beforeMutation,
    }
    const { value, before, isChanged } = await fillField(field, kind, text, clear)
    if (takes === 'value') return { name, value }
    if (!isChanged) return { name }
    return value && value === before ? untyped(node) : { name, value }
  }

  return {
    type,

    async select(
      { node, name }: ScreenTarget,
      wanted: string,
      beforeMutation?: BeforeMutation,
    ): Promise<Stop | Filled> {
      const stop = await guard.gateCheck(node)
      if (stop) return stop
      await beforeMutation?.()
      return { name, ...(await page.callOnNode<Chosen>(node, SELECT, wanted, CUSTOM_LIST)) }
    },
  }
}
