/*
 * Joins the parts of the page to the connection with the app. Messages arrive in `receive`, which
 * hands them to the windows, menus, questions, notices or clipboard, while pictures take their own
 * path and are confirmed with `drawn`. User input and the state of this client go out through
 * `send`. The focused view and the last caret of each view are shared between the layout, the text
 * field and the pictures. Whatever closes on the page ends in `backToTyping`, since the hidden
 * text field must regain the focus for typing to work.
 */
import type { MenuLine, ToApp, ToPage, ViewReport } from '../protocol.js'
import { removeCompositionHighlight } from './composition-highlight.js'
import { connect } from './connection.js'
import { createMenuBar, createMenus } from './menus.js'
import { createNotices } from './notices.js'
import { createPickers } from './pickers.js'
import { dropLateClicks, followPointer } from './pointer.js'
import { createQuestions } from './questions.js'
import { createSystemClipboard, followTyping } from './typing.js'
import { createWindows } from './windows.js'

let focused: number | null = null
/** The caret position of each view. */
const carets = new Map<number, Extract<ViewReport, { about: 'caret' }>>()

const byId = (id: string) => document.getElementById(id) as HTMLElement
const root = byId('windows')
const connectionNotice = byId('connection')
const dark = matchMedia('(prefers-color-scheme: dark)')
const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')

/**
 * The callbacks use constants that are declared further down. This works because the socket's
 * events arrive after the whole module has run.
 */
const connection = connect({
  open: () => sendClientState(),
  message: receive,
  picture: async (data) => {
    const view = await windows.show(data, (shown, picture, density) => {
      // Only the view that is being typed into, and only during a composition, has a highlight to
      // remove. Other pictures pass unchanged.
      const caret = shown === focused && typing.isComposing() ? carets.get(shown) : undefined
      if (!caret?.field) return picture
      const { x, y, width, height } = caret.field
      // The caret's field is scaled to the pixels of the picture: an x of 10 at a density of 2
      // becomes 20.
      const field = { x: x * density, y: y * density, width: width * density, height: height * density }
      return removeCompositionHighlight(picture, field, caret.color)
    })
    send({ type: 'drawn', view })
  },
  state(sentence) {
    // Runs both for an interruption and when the app has ended.
    if (sentence) questions.reset()
    connectionNotice.hidden = sentence === null
    connectionNotice.textContent = sentence
  },
})
const send = (message: ToApp) => connection.send(message)

const windows = createWindows(root, (window) => send({ type: 'close', window }))
const typing = followTyping(byId('typing') as HTMLTextAreaElement, send, () => menuBar.toggle())
const clipboard = createSystemClipboard()
const backToTyping = () => {
  menuBar.hide()
  // An open question keeps the focus, even if a menu or picker closes meanwhile.
  if (!questions.isOpen()) typing.focus()
}
const menus = createMenus(backToTyping)
const menuBar = createMenuBar(byId('menu-bar'), menus, (line) => choose(line, false), backToTyping)
const pickers = createPickers(backToTyping)
const notices = createNotices(byId('notices'), (id, clicked) => send({ type: 'notice', id, clicked }))
const questions = createQuestions({
  answer: (id, answer) => send({ type: 'answer', id, answer }),
  list: (id, path) => send({ type: 'list', id, path }),
  makeFolder: (id, path, name) => send({ type: 'new-folder', id, path, name }),
  done: backToTyping,
})

// The system's theme serves until the first layout brings a window's background.
document.documentElement.dataset.theme = dark.matches ? 'dark' : 'light'

// --- reports to the app
function sendClientState() {
  // Sends the full state each time. Changes during an interruption are dropped by the connection,
  // and the report on its reopening makes up for them.
  send({
    type: 'client-state',
    width: innerWidth,
    height: innerHeight,
    scale: devicePixelRatio,
    dark: dark.matches,
    reducedMotion: reducedMotion.matches,
    visible: document.visibilityState === 'visible',
    active: document.hasFocus(),
  })
}
for (const type of ['resize', 'focus', 'blur']) addEventListener(type, sendClientState)
for (const query of [dark, reducedMotion]) query.addEventListener('change', sendClientState)
document.addEventListener('visibilitychange', sendClientState)
addEventListener('focus', () => {
  // Leaves the focus alone if a dialog, menu or other field has it.
  if (document.activeElement === document.body) typing.focus()
})

// --- messages from the app
let pointer = { x: 0, y: 0 }
dropLateClicks()
followPointer(root, send, () => typing.focus())
addEventListener('mousemove', ({ clientX, clientY }) => {
  // Remembered because the message for a pop-up menu has no position, and one for a picker may
  // have none.
  pointer = { x: clientX, y: clientY }
})

function receive(message: ToPage) {
  switch (message.type) {
    case 'layout':
      // The order matters: `placeTyping` reads the places of the new layout and the new `focused`.
      windows.draw(message.windows, message.scale)
      if (message.windows[0]) followTheme(message.windows[0].background)
      focused = message.focused
      return placeTyping()
    case 'view':
      return receiveReport(message.view, message.report)
    case 'menu':
      return menuBar.set(message.lines)
    case 'pop-up-menu':
      return menus.open(message.lines, pointer, (line) => choose(line, true))
    case 'question':
      // Closing a menu moves the focus to the text field, so it has to happen before the question
      // appears.
      menus.close()
      return questions.show(message.id, message.question)
    case 'listing':
      return questions.showListing(message.id, message.listing)
    case 'settled':
      return questions.close(message.id)
    case 'notice':
      return notices.show(message.id, message.title, message.body)
    case 'notice-gone':
      return notices.remove(message.id)
    case 'clipboard':
      return clipboard.write(message)
    case 'fullscreen':
      if (document.fullscreenElement) void document.exitFullscreen()
      else void document.documentElement.requestFullscreen()
  }
}

/** Title bars, menus and dialogs use the app's theme, which may differ from the system's. */
function followTheme(background: string) {
  // Takes the green part of a `#rrggbb` colour, which contributes most to perceived brightness.
  // `#1e2a3b` gives 2a, or 42, and so the dark theme.
  const green = Number.parseInt(background.slice(3, 5), 16)
  document.documentElement.dataset.theme = green < 128 ? 'dark' : 'light'
}

/** The IME's candidate window opens next to the text field, which therefore follows the view's caret. */
function placeTyping() {
  // The caret is relative to its view: 12 in a view at 300 puts the field at 312. Called after a
  // layout and after a caret report, as either can move it.
  const place = focused === null ? undefined : carets.get(focused)?.place
  const box = focused === null ? undefined : windows.place(focused)
  if (place && box) typing.moveTo({ ...place, x: box.x + place.x, y: box.y + place.y })
}

function receiveReport(view: number, report: ViewReport) {
  const box = windows.place(view)
  // A report can concern a view that has no place in the current layout; it is dropped.
  if (!box) return
  if (report.about === 'pointer') return windows.setCursor(view, report.cursor, report.title)
  if (report.about === 'caret') {
    carets.set(view, report)
    return placeTyping()
  }
  // A picker opens only in the client where the user has clicked.
  if (report.about !== 'picker' || !document.hasFocus()) return
  const place = report.place
    ? { ...report.place, x: box.x + report.place.x, y: box.y + report.place.y }
    : { ...pointer, width: 160, height: 24 }
  pickers.open(report.picker, place, (value) => send({ type: 'picked', view, id: report.id, value }))
}

/** Reading the clipboard without a shortcut needs a permission. Without it, the app pastes from its own clipboard. */
async function choose({ id, role }: MenuLine, popUp: boolean) {
  const text = role === 'paste' ? await navigator.clipboard.readText().catch(() => null) : null
  // With a text, the paste replaces the menu choice. Otherwise the choice itself goes to the app.
  send(text === null ? { type: 'menu', id, popUp } : { type: 'paste', text, html: '', files: [] })
}

typing.focus()
