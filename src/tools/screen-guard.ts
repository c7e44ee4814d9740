import {
  EXTERNAL_LINK_REFUSAL,
  FILE_INPUT_REFUSAL,
  findExternalLink,
  findGate,
  isFileInput,
  type ScreenChainNode,
  type ScreenGateHit,
} from './screen-gate.js'
import type { Point, ScreenPage } from './screen-page.js'
import { CHAINS_FN, elementAtScript, FOCUSED_SCRIPT } from './screen-page-scripts.js'

const ORANGE = { r: 180, g: 83, b: 10 }
const NOTHING_THERE =
  '그 좌표에서 요소를 찾지 못했어요. screen_screenshot을 다시 찍거나 screen_snapshot의 ref로 누르세요.'
const FRAME_REFUSAL = '안을 확인할 수 없는 프레임은 조작하지 않아요. 사용자가 직접 하도록 안내하세요.'

/** Why an action was not carried out. */
export type Stop = { refused: string } | { gated: ScreenGateHit }

/** Checks what an input would reach before it is sent. Each check returns null when the input may go ahead. */
export function createScreenGuard(page: ScreenPage, wrenfieldOrigin: string, onGate: (hit: ScreenGateHit) => void) {
  /** Throws when the page's script does: an element that cannot be described is not operated. */
  const describe = (node: number, isEnter = false) => page.callOnNode<ScreenChainNode[][]>(node, CHAINS_FN, isEnter)

  async function checkNode(node: number, described?: ScreenChainNode[][]): Promise<Stop | null> {
    const chains = described ?? (await describe(node))
    if (chains.some(isFileInput)) return { refused: FILE_INPUT_REFUSAL }
    if (findExternalLink(chains.flat(), wrenfieldOrigin)) return { refused: EXTERNAL_LINK_REFUSAL }
    const gated = findGate(chains.flat())
    if (!gated) return null
    await page.highlightNode(node, ORANGE).catch(() => {})
    onGate(gated)
    return { gated }
  }

  return {
    describe,
    checkNode,

    /** The element on top gets the click, and may be another one than the checked target. */
    async checkPoint({ x, y }: Point, target?: number): Promise<Stop | null> {
      const node = await page.findNode(elementAtScript(x, y)).catch(() => null)
      if (node === null) return { refused: NOTHING_THERE }
      if (node === 'frame') return { refused: FRAME_REFUSAL }
      return node === target ? null : checkNode(node)
    },

    /** Enter presses the focused element, or the submit button of its form. */
    async checkEnter(): Promise<Stop | null> {
      const node = await page.findNode(FOCUSED_SCRIPT)
      if (node === 'frame') return { refused: FRAME_REFUSAL }
      return node === null ? null : checkNode(node, await describe(node, true))
    },
  }
}

export type ScreenGuard = ReturnType<typeof createScreenGuard>
