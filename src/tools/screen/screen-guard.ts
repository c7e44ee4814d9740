import { axRole } from '../ax-tree.js'
import type { KeyName } from '../keys.js'
import { REFOCUS } from '../page-fields.js'
import type { Point } from '../page-input.js'
import {
  EXTERNAL_LINK_REFUSAL,
  FILE_INPUT_REFUSAL,
  findExternalLink,
  findGate,
  isFileInput,
  type ScreenChainNode,
  type ScreenGateHit,
  withoutInvisible,
} from './screen-gate.js'
import type { ScreenPage } from './screen-page.js'
import {
  CHAIN_FN,
  CHOOSE_FN,
  COVER_FN,
  elementAtScript,
  FOCUSED_SCRIPT,
  REACHED_FN,
  TO_MIDDLE_FN,
  type Use,
} from './screen-page-scripts.js'

const ORANGE = { r: 180, g: 83, b: 10 }
const NOTHING_THERE =
  '그 좌표에서 요소를 찾지 못했어요. screen_screenshot을 다시 찍거나 screen_snapshot의 ref로 누르세요.'
const FRAME_REFUSAL = '안을 확인할 수 없는 프레임은 조작하지 않아요. 사용자가 직접 하도록 안내하세요.'

/** Why an action was not carried out. */
export type Stop = { refused: string } | { gated: ScreenGateHit }

/** By what lies over an element. */
export const COVERED = {
  layer: { refused: '다른 창이나 메뉴가 가리고 있어요. 먼저 닫고 다시 시도하세요.' },
  /** Of the field before, as a rule. Some calendars close only with a click on something else. */
  list: { refused: '열린 달력이나 목록이 가리고 있어요. Escape나 제목 클릭으로 닫고 다시 시도하세요.' },
  field: { refused: '다른 칸이 가리고 있어요. 다시 시도하세요.' },
  moved: { refused: '요소가 움직이고 있어 누르지 못했어요. 잠시 뒤 다시 시도하세요.' },
}

/** Checks what an input would reach before it is sent. Each check returns null when the input may be sent. */
export function createScreenGuard(page: ScreenPage, wrenfieldOrigin: string, onGate: (hit: ScreenGateHit) => void) {
  /** Described by its markup, and again as a snapshot names it: with a tooltip or an icon the two names differ. */
  async function describeChain(backendNodeId: number): Promise<ScreenChainNode[]> {
    const [written, { nodes }] = await Promise.all([
      page.callOnNode<ScreenChainNode[]>(backendNodeId, CHAIN_FN),
      page.send('Accessibility.getAXNodeAndAncestors', { backendNodeId }),
    ])
    const named = nodes.map((node) => ({
      role: axRole(node),
      name: withoutInvisible(String(node.name?.value ?? '')).slice(0, 80),
    }))
    return [...written, ...named]
  }

  /** Throws when the page's script does: an element that cannot be described is not operated. */
  const describe = async (node: number, use: Use = 'point') =>
    Promise.all((await page.nodesFrom(node, REACHED_FN, use)).map(describeChain))

  async function stopAtGate(node: number, chains: ScreenChainNode[][]): Promise<Stop | null> {
    const gated = findGate(chains.flat())
    if (!gated) return null
    await page.highlightNode(node, ORANGE).catch(() => {})
    onGate(gated)
    return { gated }
  }

  async function gateCheck(node: number, described?: ScreenChainNode[][]): Promise<Stop | null> {
    const chains = described ?? (await describe(node))
    if (chains.some(isFileInput)) return { refused: FILE_INPUT_REFUSAL }
    if (findExternalLink(chains.flat(), wrenfieldOrigin)) return { refused: EXTERNAL_LINK_REFUSAL }
    return stopAtGate(node, chains)
  }

  /** The topmost element receives the click, and may not be the checked target. */
  async function hitTestGate({ x, y }: Point, target?: number): Promise<Stop | null> {
    const node = await page.findNode(elementAtScript(x, y)).catch(() => null)
    if (node === null) return { refused: NOTHING_THERE }
    if (node === 'frame') return { refused: FRAME_REFUSAL }
    return node === target ? null : gateCheck(node)
  }

  async function checkCover(target: number, { x, y }: Point): Promise<Stop | null> {
    const cover = await page.callOnNode<keyof typeof COVERED | null>(target, COVER_FN, x, y)
    return cover && COVERED[cover]
  }

  /** Where to use an element that has been checked already. From under a fixed bar it is scrolled to the middle. */
  async function reach(target: number): Promise<Stop | Point> {
    let { centre } = await page.nodeBox(target)
    let cover = await checkCover(target, centre)
    if (cover === COVERED.layer) {
      await page.callOnNode(target, TO_MIDDLE_FN)
      centre = (await page.nodeBox(target)).centre
      cover = await checkCover(target, centre)
    }
    return cover ?? (await hitTestGate(centre, target)) ?? centre
  }

  async function checkKey(use: Use): Promise<Stop | null> {
    const node = await page.findNode(FOCUSED_SCRIPT)
    if (node === null) return null
    if (node === 'frame') return use === 'enter' ? { refused: FRAME_REFUSAL } : null
    return (use === 'enter' ? gateCheck : stopAtGate)(node, await describe(node, use))
  }

  /** Many pages hide their file input, and open its chooser from a button or an area. */
  const deliver = async (input: () => Promise<void>): Promise<Stop | null> =>
    (await page.asksForFile(input)) ? { refused: FILE_INPUT_REFUSAL } : null

  return {
    describe,
    gateCheck,
    reach,

    /** Clicks on an element that has been checked already, or at a point, unless a check stops it. */
    async click(at: number | Point, count = 1): Promise<Stop | null> {
      const target = typeof at === 'number' ? at : null
      const point = typeof at === 'number' ? await reach(at) : ((await hitTestGate(at)) ?? at)
      if (point === COVERED.field) return deliver(() => page.callOnNode(target!, CHOOSE_FN))
      if (!('x' in point)) return point
      await page.mouseMove(point)
      // Under the pointer a row may show its buttons, and a button may change its meaning.
      const revealed = await hitTestGate(point)
      // Last, because the calendar of the field before may appear only now.
      const stop = revealed ?? (target === null ? null : await checkCover(target, point))
      return stop ?? deliver(() => page.mouseClick(point, count, target))
    },

    /** Presses a key unless that would operate a control reserved for the user. Tab and Escape are always allowed. */
    async press(key: KeyName): Promise<Stop | null> {
      const { field } = page
      if (field?.isLeft) await page.callOnNode(field.backendNodeId, REFOCUS).catch(() => {})
      const stop = key === 'Tab' || key === 'Escape' ? null : await checkKey(key === 'Enter' ? 'enter' : 'edit')
      return stop ?? deliver(() => page.keyPress(key))
    },
  }
}

export type ScreenGuard = ReturnType<typeof createScreenGuard>
