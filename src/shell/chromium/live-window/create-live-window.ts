/*
 * Joins the parts of a live window and passes messages between them. The app acts through the
 * returned object, while the clients send their input over WebSockets to `receive`, which hands
 * each message to a view's controller, the typing, a menu, a dialog or the clipboard. Layout and
 * focus are the shared state: after a change to the windows, the focus or the clients' state,
 * `refresh` compares it with what was last sent and notifies clients, views and app.
 * `sendToPrimary` is for what a single client should do, `broadcast` for what all of them show.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { WebSocket } from 'ws'
import type { CreateLiveWindow, LiveWindow } from '../surface.js'
import { createAppClipboard } from './app-clipboard.js'
import { createAppMenu, type MenuRole } from './app-menu.js'
import { createDialogs } from './dialogs.js'
import { listFolder, makeFolder } from './folder-listing.js'
import { logFailure } from './log-failure.js'
import { createNotifications } from './notifications.js'
import { createPictureStreams } from './picture-streams.js'
import type { Listing, ToApp, ToPage } from './protocol.js'
import { createQuestions } from './questions.js'
import { createTyping } from './typing.js'
import { createViewControllers } from './view-controllers.js'
import { createWindowClients, type WindowClient } from './window-clients.js'
import { createWindowLayout } from './window-layout.js'
import { createWindowServer } from './window-server.js'

/**
 * Serves a page on loopback that shows the app's windows in any browser, and forwards the user's input to the views.
 */
export async function createLiveWindow(
  { width, height, events, filesFolder, openHiddenPage }: Parameters<CreateLiveWindow>[0],
  { built = fileURLToPath(new URL('../../../', import.meta.url)) } = {},
): Promise<LiveWindow> {
  // Read before the server starts, so a missing build makes the whole call fail early.
  const script = await readFile(join(built, 'shell/chromium/live-window/page/view-script.js'), 'utf8')
  const clients = createWindowClients({ width, height }, events)
  const { broadcast, sendToPrimary } = clients
  const layout = createWindowLayout()
  const streams = createPictureStreams(clients.scale)
  const questions = createQuestions(broadcast)
  const notifications = createNotifications(broadcast)
  const dialogs = createDialogs(questions)
  // A report about a context menu goes to the app, which decides what to show. Other reports go to
  // the clients.
  const controllers = createViewControllers(
    script,
    (view, report) =>
      report.about === 'menu' ? events.contextMenu(view, report.params) : broadcast({ type: 'view', view, report }),
    (options) => dialogs.showOpenDialog(layout.frontId(), options),
    () => layout.focusedView()?.id ?? null,
  )
  // `clipboard` is declared further down. That works because the callback runs only when something
  // is pasted.
  const typing = createTyping(
    () => controllers.get(layout.focusedView()?.id ?? -1),
    (text, html) => clipboard.write(text, html),
  )
  // Fullscreen belongs to the browser that shows the window, so a client has to do it. The
  // remaining roles are edit commands for the focused view.
  const doRole = (role: MenuRole) => {
    if (role === 'togglefullscreen') sendToPrimary({ type: 'fullscreen' })
    else typing.edit(role)
  }
  const menu = createAppMenu(doRole)
  // A second menu, since each one numbers its items from 1. The `popUp` flag of a message tells
  // which of the two an id belongs to.
  const popUpMenu = createAppMenu(doRole)
  let cursor = { x: 0, y: 0 }
  let closed = false

  // --- state that clients and app are notified of when it changes
  let focusedWindow: number | null = null
  let focusedView: number | null = null
  let drawn = ''
  const layoutMessage = (): ToPage => ({
    type: 'layout',
    windows: layout.toMessage(),
    scale: clients.scale(),
    focused: focusedView,
  })
  // The new state is stored before anyone is notified, so a handler that causes another refresh
  // compares with current values. Calling this without a change sends nothing.
  const refresh = () => {
    const [windowBefore, viewBefore] = [focusedWindow, focusedView]
    focusedWindow = clients.isActive() ? layout.frontId() : null
    focusedView = layout.focusedView()?.id ?? null
    const message = layoutMessage()
    const text = JSON.stringify(message)
    if (text !== drawn) broadcast(message)
    drawn = text
    if (focusedWindow !== windowBefore) events.focus(focusedWindow)
    if (focusedView === viewBefore) return
    // The old view gives up the focus before the new one gets it. Either may have no controller,
    // for example when the old view was just removed.
    controllers.get(viewBefore ?? -1)?.viewScript.setFocus(false)
    controllers.get(focusedView ?? -1)?.viewScript.setFocus(true)
    events.focusView(focusedView)
  }
  const focus = (view: number) => {
    layout.focus(view)
    refresh()
  }

  /** Folders are read only while a file dialog is open. */
  const list = async (id: number, read: () => Promise<Listing>) => {
    // Checked before `read` is called, since making a folder changes the disk. That is why the
    // work is passed as a function.
    const kind = questions.question(id)?.kind
    if (kind === 'open' || kind === 'save') broadcast({ type: 'listing', id, listing: await read() })
  }

  const receive = (client: WindowClient, message: ToApp): void | Promise<void> => {
    // A view may be gone by the time its message arrives. There is no controller then, and the
    // input is dropped.
    const controller = 'view' in message ? controllers.get(message.view) : undefined
    switch (message.type) {
      case 'client-state': {
        // Has to be read before `update`, which stores the state.
        const first = client.state === null
        clients.update(client, message)
        // The client's display settings are known only now.
        if (first) client.send(layoutMessage())
        // A client that isn't visible is sent no pictures until it reports that it is visible
        // again.
        if (client.visible) streams.watch(client)
        else streams.leave(client)
        return refresh()
      }
      case 'drawn':
        return streams.drawn(client, message.view)
      case 'cursor':
        cursor = { x: message.x, y: message.y }
        return
      case 'pointer':
        if (message.input.kind === 'pressed') {
          clipboard.watch()
          // The focus moves before the press is forwarded, so the view already has it when the
          // click arrives.
          focus(message.view)
        }
        return controller?.input.pointer(message.input)
      case 'leave':
        return controller?.input.leave()
      case 'wheel':
        return controller?.input.wheel(message.x, message.y, message.deltaX, message.deltaY, message.modifiers)
      case 'key':
        clipboard.watch()
        // Only the press of a key can run a shortcut. Its release still goes on to the page.
        if (message.input.down && !layout.focusedView()?.ignoresMenuShortcuts && menu.press(message.input)) return
        return typing.key(message.input)
      case 'compose':
        return typing.compose(message.text)
      case 'commit':
        return typing.commit(message.text)
      case 'paste':
        return typing.paste(message.text, message.html, message.files)
      case 'drag':
        // Browsers don't reveal the content of dragged files before the drop, so a placeholder
        // takes their place until then.
        return controller?.input.drag(message.kind, message.x, message.y, message.files ? [server.placeholder] : [])
      case 'drop':
        focus(message.view)
        return controller?.input.drop(message.x, message.y, message.files, message.text)
      case 'picked':
        return controller?.viewScript.answerPicker(message.id, message.value)
      case 'menu':
        return (message.popUp ? popUpMenu : menu).choose(message.id)
      case 'answer':
        return questions.answer(message.id, message.answer)
      case 'list':
        return list(message.id, () => listFolder(message.path))
      case 'new-folder':
        return list(message.id, () => makeFolder(message.path, message.name))
      case 'notice':
        return notifications.settle(message.id, message.clicked)
      case 'close':
        return events.close(message.window)
    }
  }

  const onSocket = (socket: WebSocket) => {
    const client = clients.add(socket)
    const menuMessage: ToPage = { type: 'menu', lines: menu.lines() }
    // Brings a late client up to date. The layout isn't among these messages, because it follows
    // the client's first state.
    for (const message of [menuMessage, ...questions.messages(), ...notifications.messages()]) {
      client.send(message)
    }
    socket.on('message', async (data) => {
      try {
        // The `await` makes the catch cover failures of asynchronous work as well as invalid JSON.
        // Messages don't wait for each other: the next one may start while this one is still
        // pending.
        await receive(client, JSON.parse(String(data)) as ToApp)
      } catch (error) {
        logFailure(error)
      }
    })
    socket.on('error', logFailure)
    socket.on('close', () => {
      // The client is removed first, so that `refresh` no longer counts it when it determines the
      // focus.
      clients.remove(client)
      streams.leave(client)
      refresh()
    })
  }

  const server = await createWindowServer(onSocket, { built, filesFolder })
  const clipboardAddress = `${server.url}clipboard`
  const clipboard = createAppClipboard(
    () => openHiddenPage(clipboardAddress),
    clipboardAddress,
    (content) => sendToPrimary({ type: 'clipboard', ...content }),
  )

  return {
    url: server.url,
    draw(windows) {
      if (closed) return
      // The layout comes first because the calls below read from it, and `refresh` last because it
      // needs the controllers of new views.
      layout.set(windows)
      controllers.set(layout.views())
      streams.show(layout.views())
      questions.keep(layout.windowIds())
      refresh()
    },
    cursor: () => cursor,
    focusView: focus,
    setMenu(items) {
      menu.set(items)
      broadcast({ type: 'menu', lines: menu.lines() })
    },
    popUpMenu(items) {
      popUpMenu.set(items)
      sendToPrimary({ type: 'pop-up-menu', lines: popUpMenu.lines() })
    },
    ...dialogs,
    showNotification: notifications.show,
    async close() {
      if (!closed) {
        // Set first, so a `draw` during the teardown does nothing. The clients are told of the end
        // while their connections are still open.
        closed = true
        questions.dispose()
        broadcast({ type: 'ended' })
        clipboard.dispose()
        controllers.set([])
        streams.dispose()
      }
      await server.close()
    },
  }
}
