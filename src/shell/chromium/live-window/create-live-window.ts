import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { WebSocket } from 'ws'
import type { CreateLiveWindow, DrawnView, LiveWindow, Surroundings } from '../surface.js'
import { createAppClipboard } from './app-clipboard.js'
import { createAppMenu, type MenuRole } from './app-menu.js'
import { createDialogs } from './dialogs.js'
import { answerFileChoosers } from './file-choosers.js'
import { listFolder, makeFolder } from './folder-listing.js'
import { createPictureStreams, type Viewer } from './picture-streams.js'
import type { EditCommand, Place, ToApp, ToPage, ViewReport } from './protocol.js'
import { createQuestions } from './questions.js'
import { createScene } from './scene.js'
import { createViewCompanion } from './view-companion.js'
import { createViewInput } from './view-input.js'
import { createWindowServer } from './window-server.js'

type Told = Extract<ToApp, { type: 'surroundings' }>

/** A page in some browser that draws the window. Several may look; the one that someone works in gives the size. */
interface Page extends Viewer {
  told: Told | null
  tell(message: ToPage): void
}

interface Seat {
  input: ReturnType<typeof createViewInput>
  companion: ReturnType<typeof createViewCompanion>
  dispose(): void
}

/** A zoomed page counts in larger pixels than the window. */
function inWindowPixels(report: ViewReport, zoom: number): ViewReport {
  if (zoom === 1 || !('place' in report)) return report
  const grow = (place: Place | null) =>
    place && { x: place.x * zoom, y: place.y * zoom, width: place.width * zoom, height: place.height * zoom }
  const place = grow(report.place)
  return report.about === 'caret' ? { ...report, place, field: grow(report.field) } : { ...report, place }
}

/** Draws the app's windows into one page on loopback that any browser can open, and brings what is done there back. */
export const createLiveWindow = async (
  { width, height, events, openHiddenPage }: Parameters<CreateLiveWindow>[0],
  { built = fileURLToPath(new URL('../../../', import.meta.url)), log = console.warn } = {},
): Promise<LiveWindow> => {
  const script = await readFile(join(built, 'shell/chromium/live-window/page/companion.js'), 'utf8')
  const pages = new Set<Page>()
  const seats = new Map<number, Seat>()
  const notices = new Map<number, { title: string; body: string; on: { click(): void; close(): void } }>()
  const scene = createScene()
  const streams = createPictureStreams(() => surroundings.scale)
  let leader: Page | null = null
  let surroundings: Surroundings = { dark: false, reducedMotion: false, scale: 1 }
  let size = { width, height }
  let cursor = { x: 0, y: 0 }
  let noticeCount = 0
  let closed = false

  const tellAll = (message: ToPage) => {
    for (const page of pages) page.tell(message)
  }
  const questions = createQuestions(tellAll)
  const dialogs = createDialogs(questions)

  // --- what the app is told once, when it changes
  let focusedWindow: number | null = null
  let focusedView: number | null = null
  let drawn = ''
  const sceneMessage = (): ToPage => ({
    type: 'scene',
    windows: scene.picture(),
    scale: surroundings.scale,
    focused: focusedView,
  })
  const refresh = () => {
    const window = leader?.told?.active ? scene.frontId() : null
    const view = scene.focusedView()?.id ?? null
    const windowChanged = window !== focusedWindow
    const viewChanged = view !== focusedView
    focusedWindow = window
    focusedView = view
    const message = sceneMessage()
    const text = JSON.stringify(message)
    if (text !== drawn) tellAll(message)
    drawn = text
    if (windowChanged) events.focus(window)
    if (viewChanged) events.focusView(view)
  }

  // --- input
  /** Text must arrive in the order it was typed, also behind a paste that has to wait for the clipboard. */
  let typing: Promise<void> | null = null
  const inOrder = (act: () => void | Promise<void>) => {
    const turn = typing ? typing.then(act) : act()
    if (!turn) return
    const settled: Promise<void> = turn
      .catch((error: Error) => log(`[live-window] ${error.message}`))
      .finally(() => {
        if (typing === settled) typing = null
      })
    typing = settled
  }
  const typingSeat = () => {
    const view = scene.focusedView()
    return view ? seats.get(view.id) : undefined
  }
  const edit = (command: EditCommand) => inOrder(async () => typingSeat()?.input.edit(command))
  const doRole = (role: MenuRole) => {
    if (role === 'togglefullscreen') leader?.tell({ type: 'fullscreen' })
    else if (role === 'zoomIn' || role === 'zoomOut' || role === 'resetZoom' || role === 'quit')
      events.role(role, focusedView)
    else edit(role)
  }
  const menu = createAppMenu(doRole)

  const seatOf = (view: DrawnView): Seat => {
    const input = createViewInput(view, () => scene.view(view.id)?.zoom ?? 1)
    const companion = createViewCompanion(view, script, (report) =>
      tellAll({ type: 'view', view: view.id, report: inWindowPixels(report, scene.view(view.id)?.zoom ?? 1) }),
    )
    const stopChoosers = answerFileChoosers(view, (options) => dialogs.showOpenDialog(scene.frontId(), options))
    return {
      input,
      companion,
      dispose() {
        input.dispose()
        companion.dispose()
        stopChoosers()
      },
    }
  }

  const server = await createWindowServer(onSocket, { built, log })
  const clipboard = await createAppClipboard(await openHiddenPage(`${server.url}clipboard`), server.url, (content) =>
    leader?.tell({ type: 'clipboard', ...content }),
  )

  const paste = ({ text, html, files }: Extract<ToApp, { type: 'paste' }>) =>
    inOrder(async () => {
      const seat = typingSeat()
      if (files.length > 0 && (await seat?.companion.pasteFiles(files, text, html))) return
      if (!text) return
      await clipboard.write(text, { html, quiet: true })
      await seat?.input.edit('paste')
    })

  const follow = (page: Page, told: Told) => {
    page.told = told
    if (told.visible) streams.watch(page)
    else streams.leave(page)
    if (told.active || !leader) leader = page
    if (leader !== page) return
    if (told.width !== size.width || told.height !== size.height) {
      size = { width: told.width, height: told.height }
      events.resize(size)
    }
    const { dark, reducedMotion, scale } = told
    if (JSON.stringify(surroundings) !== JSON.stringify({ dark, reducedMotion, scale })) {
      surroundings = { dark, reducedMotion, scale }
      events.surroundings(surroundings)
    }
    refresh()
  }

  const list = async (
    id: number,
    read: (hidden: boolean) => Promise<Extract<ToPage, { type: 'listing' }>['listing']>,
  ) => {
    const question = questions.question(id)
    if (!question || question.kind === 'message') return
    tellAll({ type: 'listing', id, listing: await read(question.kind === 'open' && question.hidden) })
  }

  const receive = (page: Page, message: ToApp): void | Promise<void> => {
    const seat = 'view' in message ? seats.get(message.view) : undefined
    switch (message.type) {
      case 'surroundings':
        return follow(page, message)
      case 'drawn':
        return streams.drawn(page, message.view)
      case 'cursor':
        cursor = { x: message.x, y: message.y }
        return
      case 'pointer':
        if (message.input.kind === 'pressed') {
          scene.focus(message.view)
          refresh()
        }
        return seat?.input.pointer(message.input)
      case 'leave':
        return seat?.input.leave()
      case 'wheel':
        return seat?.input.wheel(message.x, message.y, message.deltaX, message.deltaY, message.modifiers)
      case 'key':
        if (message.input.down && menu.press(message.input)) return
        return inOrder(() => typingSeat()?.input.key(message.input))
      case 'compose':
        return inOrder(() => typingSeat()?.input.compose(message.text))
      case 'commit':
        return inOrder(() => typingSeat()?.input.commit(message.text))
      case 'edit':
        return edit(message.command)
      case 'paste':
        return paste(message)
      case 'drag':
        return seat?.input.drag(message.kind, message.x, message.y, message.files ? [server.placeholder] : [])
      case 'drop':
        scene.focus(message.view)
        refresh()
        return seat?.input.drop(message.x, message.y, message.files, message.text)
      case 'picked':
        return seat?.companion.answerPicker(message.id, message.value)
      case 'menu':
        return menu.choose(message.id)
      case 'answer':
        return questions.answer(message.id, message.answer)
      case 'list':
        return list(message.id, (hidden) => listFolder(message.path, hidden))
      case 'new-folder':
        return list(message.id, (hidden) => makeFolder(message.path, message.name, hidden))
      case 'notice':
        return settleNotice(message.id, message.clicked)
      case 'close':
        return events.close(message.window)
    }
  }

  const settleNotice = (id: number, clicked = false) => {
    const notice = notices.get(id)
    if (!notice) return
    notices.delete(id)
    tellAll({ type: 'notice-gone', id })
    if (clicked) notice.on.click()
    else notice.on.close()
  }

  function onSocket(socket: WebSocket) {
    const page: Page = {
      told: null,
      get visible() {
        return this.told?.visible ?? false
      },
      send: (picture) => socket.send(picture),
      tell: (message) => socket.send(JSON.stringify(message)),
    }
    pages.add(page)
    page.tell(sceneMessage())
    page.tell({ type: 'menu', lines: menu.lines() })
    for (const message of questions.messages()) page.tell(message)
    for (const [id, { title, body }] of notices) page.tell({ type: 'notice', id, title, body })
    socket.on('message', async (data) => {
      try {
        await receive(page, JSON.parse(String(data)) as ToApp)
      } catch (error) {
        log(`[live-window] ${(error as Error).message}`)
      }
    })
    socket.on('error', (error) => log(`[live-window] ${error.message}`))
    socket.on('close', () => {
      pages.delete(page)
      streams.leave(page)
      if (leader !== page) return
      leader = [...pages].at(-1) ?? null
      if (leader?.told) follow(leader, leader.told)
      else refresh()
    })
  }

  return {
    url: server.url,
    draw(windows) {
      if (closed) return
      scene.set(windows)
      const views = scene.views()
      for (const view of views) if (!seats.has(view.id)) seats.set(view.id, seatOf(view))
      for (const [id, seat] of seats) {
        if (views.some((view) => view.id === id)) continue
        seat.dispose()
        seats.delete(id)
      }
      streams.show(views)
      questions.keep(scene.windowIds())
      refresh()
    },
    cursor: () => cursor,
    focusView(viewId) {
      scene.focus(viewId)
      refresh()
    },
    setMenu(items) {
      menu.set(items)
      tellAll({ type: 'menu', lines: menu.lines() })
    },
    ...dialogs,
    showNotification({ title, body }, on) {
      const id = ++noticeCount
      notices.set(id, { title, body, on })
      tellAll({ type: 'notice', id, title, body })
      return { close: () => settleNotice(id) }
    },
    readClipboard: () => clipboard.read(),
    writeClipboard: (text) => clipboard.write(text),
    async close() {
      if (!closed) {
        closed = true
        questions.dispose()
        tellAll({ type: 'ended' })
        clipboard.dispose()
        for (const seat of seats.values()) seat.dispose()
        seats.clear()
        streams.dispose()
      }
      await server.close()
    },
  }
}
