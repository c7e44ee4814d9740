import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { WebSocket } from 'ws'
import { messageOf } from '../../../shared/message-of.js'
import type { CreateLiveWindow, LiveWindow } from '../surface.js'
import { createAppClipboard } from './app-clipboard.js'
import { createAppMenu, type MenuRole } from './app-menu.js'
import { createDialogs } from './dialogs.js'
import { listFolder, makeFolder } from './folder-listing.js'
import { createNotifications } from './notifications.js'
import { createPictureStreams } from './picture-streams.js'
import type { Listing, ToApp, ToPage } from './protocol.js'
import { createQuestions } from './questions.js'
import { createTyping } from './typing.js'
import { createSeats } from './view-controllers.js'
import { createAudience, type Page } from './window-clients.js'
import { createScene } from './window-layout.js'
import { createWindowServer } from './window-server.js'

/** Draws the app's windows into one page on loopback that any browser can open, and brings what is done there back. */
export async function createLiveWindow(
  { width, height, events, openHiddenPage }: Parameters<CreateLiveWindow>[0],
  { built = fileURLToPath(new URL('../../../', import.meta.url)), log = console.warn } = {},
): Promise<LiveWindow> {
  const script = await readFile(join(built, 'shell/chromium/live-window/page/companion.js'), 'utf8')
  const audience = createAudience({ width, height }, events)
  const { tellAll, tellLeader } = audience
  const scene = createScene()
  const streams = createPictureStreams(audience.scale)
  const questions = createQuestions(tellAll)
  const notifications = createNotifications(tellAll)
  const dialogs = createDialogs(questions)
  const seats = createSeats(
    script,
    (view, report) => tellAll({ type: 'view', view, report }),
    (options) => dialogs.showOpenDialog(scene.frontId(), options),
  )
  const typing = createTyping(
    () => seats.get(scene.focusedView()?.id ?? -1),
    (text, html) => clipboard.write(text, { html, quiet: true }),
    (backwards) => {
      const next = scene.nextView(backwards)
      if (next) focus(next.id)
    },
    { log },
  )
  const menu = createAppMenu((role: MenuRole) => {
    if (role === 'togglefullscreen') tellLeader({ type: 'fullscreen' })
    else if (role === 'zoomIn' || role === 'zoomOut' || role === 'resetZoom' || role === 'quit') {
      events.role(role, focusedView)
    } else typing.edit(role)
  })
  let cursor = { x: 0, y: 0 }
  let closed = false

  // --- what pages and app are told, each time it has changed
  let focusedWindow: number | null = null
  let focusedView: number | null = null
  let drawn = ''
  const sceneMessage = (): ToPage => ({
    type: 'scene',
    windows: scene.picture(),
    scale: audience.scale(),
    focused: focusedView,
  })
  const refresh = () => {
    const [windowBefore, viewBefore] = [focusedWindow, focusedView]
    focusedWindow = audience.isActive() ? scene.frontId() : null
    focusedView = scene.focusedView()?.id ?? null
    const message = sceneMessage()
    const text = JSON.stringify(message)
    if (text !== drawn) tellAll(message)
    drawn = text
    if (focusedWindow !== windowBefore) events.focus(focusedWindow)
    if (focusedView === viewBefore) return
    seats.get(viewBefore ?? -1)?.companion.setFocus(false)
    seats.get(focusedView ?? -1)?.companion.setFocus(true)
    events.focusView(focusedView)
  }
  const focus = (view: number) => {
    scene.focus(view)
    refresh()
  }

  /** Folders are read only for someone who is choosing a file. */
  const list = async (id: number, read: (hidden: boolean) => Promise<Listing>) => {
    const question = questions.question(id)
    if (!question || question.kind === 'message') return
    tellAll({ type: 'listing', id, listing: await read(question.kind === 'open' && question.hidden) })
  }

  const receive = (page: Page, message: ToApp): void | Promise<void> => {
    const seat = 'view' in message ? seats.get(message.view) : undefined
    switch (message.type) {
      case 'surroundings': {
        const first = page.told === null
        audience.hear(page, message)
        // Now in the colours that fit the page.
        if (first) page.tell(sceneMessage())
        if (page.visible) streams.watch(page)
        else streams.leave(page)
        return refresh()
      }
      case 'drawn':
        return streams.drawn(page, message.view)
      case 'cursor':
        cursor = { x: message.x, y: message.y }
        return
      case 'pointer':
        if (message.input.kind === 'pressed') {
          clipboard.watch()
          focus(message.view)
        }
        return seat?.input.pointer(message.input)
      case 'leave':
        return seat?.input.leave()
      case 'wheel':
        return seat?.input.wheel(message.x, message.y, message.deltaX, message.deltaY, message.modifiers)
      case 'key':
        clipboard.watch()
        if (message.input.down && menu.press(message.input)) return
        return typing.key(message.input)
      case 'compose':
        return typing.compose(message.text)
      case 'commit':
        return typing.commit(message.text)
      case 'edit':
        return typing.edit(message.command)
      case 'paste':
        return typing.paste(message.text, message.html, message.files)
      case 'drag':
        return seat?.input.drag(message.kind, message.x, message.y, message.files ? [server.placeholder] : [])
      case 'drop':
        focus(message.view)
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
        return notifications.settle(message.id, message.clicked)
      case 'close':
        return events.close(message.window)
    }
  }

  const onSocket = (socket: WebSocket) => {
    const page = audience.join(socket)
    const menuMessage: ToPage = { type: 'menu', lines: menu.lines() }
    for (const message of [menuMessage, ...questions.messages(), ...notifications.messages()]) {
      page.tell(message)
    }
    socket.on('message', async (data) => {
      try {
        await receive(page, JSON.parse(String(data)) as ToApp)
      } catch (error) {
        log(`[live-window] ${messageOf(error)}`)
      }
    })
    socket.on('error', (error) => log(`[live-window] ${error.message}`))
    socket.on('close', () => {
      audience.leave(page)
      streams.leave(page)
      refresh()
    })
  }

  const server = await createWindowServer(onSocket, { built, log })
  const clipboardAddress = `${server.url}clipboard`
  const clipboard = createAppClipboard(
    () => openHiddenPage(clipboardAddress),
    clipboardAddress,
    (content) => tellLeader({ type: 'clipboard', ...content }),
    { log },
  )

  return {
    url: server.url,
    draw(windows) {
      if (closed) return
      scene.set(windows)
      seats.set(scene.views())
      streams.show(scene.views())
      questions.keep(scene.windowIds())
      refresh()
    },
    cursor: () => cursor,
    focusView: focus,
    setMenu(items) {
      menu.set(items)
      tellAll({ type: 'menu', lines: menu.lines() })
    },
    ...dialogs,
    showNotification: notifications.show,
    readClipboard: clipboard.read,
    writeClipboard: (text) => clipboard.write(text),
    async close() {
      if (!closed) {
        closed = true
        questions.dispose()
        tellAll({ type: 'ended' })
        clipboard.dispose()
        seats.set([])
        streams.dispose()
      }
      await server.close()
    },
  }
}
