import { rmSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '../../shared/message-of.js'
import type { ShellWebContents } from '../../shell/shell.js'
import { compactAxTree, inTreeOrder, isStill, roleOf, type SeenElements } from '../ax-tree.js'
import { capturePage, fitToWidth } from '../capture.js'
import { IDLE_SCRIPT, STILL_LOADING } from '../next-task.js'
import { messageNote, READ_MESSAGES, TAKE_MESSAGES } from '../page-messages.js'
import { IS_OTHER, NOTE_ROWS } from '../rows.js'
import { HAS_UNDRAWN_ROWS } from '../undrawn-rows.js'
import type { ScreenCapture } from './screen-capture.js'
import type { ScreenPage } from './screen-page.js'
import { calloutScript } from './screen-page-scripts.js'
import { createRefStore, formatSnapshot } from './screen-snapshot.js'

const IDLE_LIMIT_MS = 1000
const TEAL = { r: 14, g: 124, b: 107 }
/** The protocol's messages for an element that was removed from the page. */
const NODE_GONE_RE = /no node|find node|does not belong|detached|compute box model|layout object/i

/** The document that a snapshot was read from. */
export interface SnapshotBinding {
  url: string
  documentId: number
}

export interface ScreenTarget {
  node: number
  name: string
  role?: string
}

export interface ScreenViewOptions {
  view: ShellWebContents
  page: ScreenPage
  capture: Pick<ScreenCapture, 'settle' | 'indexLines'>
  getScreenPath(): string
  /** Screenshots are written below it. */
  workspaceDir: string
}

/** Reads and highlights the web app: snapshots with their references, callouts and screenshots. */
export function createScreenView({ view, page, capture, getScreenPath, workspaceDir }: ScreenViewOptions) {
  const refs = createRefStore()
  const seen: SeenElements = new Map()
  const filePath = join(workspaceDir, 'screenshots', 'latest.png')
  let latest: (SnapshotBinding & { documentNumber: number }) | null = null
  /** The latest screenshot of this turn, with its CSS pixels per pixel of the picture. */
  let lastShot: { cssPerPixel: number } | null = null

  async function currentBinding(): Promise<SnapshotBinding> {
    const { root } = await page.send('DOM.getDocument', { depth: 0 })
    return { url: view.getURL(), documentId: root.backendNodeId }
  }

  async function snapshot(maxItems = 300, isLoading = false, isReviewer = false) {
    await page.ensureDomains()
    const documentNumber = page.documentNumber()
    const binding = await currentBinding()
    await page.evaluate(`void ${NOTE_ROWS}`).catch(() => {})
    const [{ nodes }, hasUndrawnRows, messages] = await Promise.all([
      page.send('Accessibility.getFullAXTree'),
      page.evaluate<boolean>(HAS_UNDRAWN_ROWS),
      page.evaluate(isReviewer ? READ_MESSAGES : TAKE_MESSAGES),
    ])
    for (const node of nodes) if (node.role) node.role.value = roleOf(node)
    // Another document uses the same node ids.
    if (latest?.documentNumber !== documentNumber) seen.clear()
    const { items, truncatedCount } = compactAxTree(inTreeOrder(nodes), { maxItems, wholeText: true, seen })
    latest = { ...binding, documentNumber }
    const path = getScreenPath()
    const indexLines = capture.indexLines(path)
    const read = { path, title: view.getTitle(), items: refs.commit(items), truncatedCount, hasUndrawnRows, indexLines }
    return formatSnapshot(read) + messageNote(messages) + (isLoading ? STILL_LOADING : '')
  }

  /** Waits for what the last action has brought. Returns whether it is complete. */
  async function settle(limits = { idleMs: 100, timeoutMs: 4000 }) {
    await page.filtered
    // The requests that an input has started must be known before they can be waited for. Some pages are never idle.
    await Promise.race([page.evaluate(IDLE_SCRIPT).catch(() => {}), pause(IDLE_LIMIT_MS)])
    return (await capture.settle(limits)).settled
  }

  const settledSnapshot = async (maxItems?: number, isReviewer?: boolean, limits?: Parameters<typeof settle>[0]) =>
    snapshot(maxItems, !(await settle(limits)), isReviewer)

  /** Runs a step on the element of a reference. An outdated one, or one whose element was removed, fails as stale. */
  async function withRef<Outcome>(ref: string, step: (target: ScreenTarget) => Promise<Outcome>) {
    const stale = new Error(`ref가 오래됐어요(${ref}). screen_snapshot을 다시 부르세요.`)
    const item = latest?.documentNumber === page.documentNumber() ? refs.resolve(ref) : null
    const backendNodeId = item?.backendDOMNodeId
    if (!item || backendNodeId === undefined) throw stale
    try {
      const read = await page.send('Accessibility.getPartialAXTree', { backendNodeId, fetchRelatives: false })
      if (!isStill(item, read.nodes[0])) throw stale
      // A list that draws only its visible rows may use this one for another entry as it comes into view.
      await page.nodeBox(backendNodeId).catch(() => {})
      if (await page.callOnNode(backendNodeId, IS_OTHER).catch(() => false)) throw stale
      return await step({ node: backendNodeId, name: item.name, role: item.role })
    } catch (error) {
      throw NODE_GONE_RE.test(messageOf(error)) ? stale : error
    }
  }

  return {
    settle,
    snapshot: settledSnapshot,
    withRef,
    currentBinding,
    snapshotBinding: (): SnapshotBinding | null => latest,
    lastShot: () => lastShot,

    /** The result of an action: a snapshot of the page once its requests have ended. */
    async settleAndSnapshot() {
      // Retried once: the action may have replaced the document during the first attempt.
      const read = () => settledSnapshot(undefined, false, { idleMs: 500, timeoutMs: 8000 })
      return read().catch(read)
    },

    /** Returns the element's name. */
    async highlight(ref: string, note = '') {
      await page.ensureDomains()
      return withRef(ref, async ({ node, name }) => {
        await page.highlightNode(node, TEAL)
        if (note) await page.evaluate(calloutScript(note, await page.nodeBox(node)))
        return name
      })
    },

    async screenshot() {
      const picture = await capturePage(view)
      const image = fitToWidth(picture)
      const { width, height } = image.getSize()
      const ratio = Number(await view.mainFrame.executeJavaScript('devicePixelRatio')) || 1
      const cssPerPixel = picture.getSize().width / (ratio * width)
      const png = image.toPNG()
      await mkdir(dirname(filePath), { recursive: true })
      await writeFile(filePath, png)
      lastShot = { cssPerPixel }
      return { pngBase64: png.toString('base64'), filePath, width, height, cssPerPixel }
    },

    /** A later turn must not mistake an old picture for the current screen. */
    clearScreenshot() {
      lastShot = null
      try {
        rmSync(filePath, { force: true })
      } catch (error) {
        console.warn('[screen-actions] 스크린샷을 지우지 못했어요:', messageOf(error))
      }
    },
  }
}
