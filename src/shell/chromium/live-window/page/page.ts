import type { ToApp, ToPage, ViewReport } from '../protocol.js'
import { calmComposedText } from './composed-text.js'
import { connect } from './connection.js'
import { createMenuBar, createMenus, editLines } from './menus.js'
import { createNotices } from './notices.js'
import { createPickers } from './pickers.js'
import { followPointer } from './pointer.js'
import { createQuestions } from './questions.js'
import { createSystemClipboard, followTyping } from './typing.js'
import { createWindows } from './windows.js'

let focused: number | null = null
/** For each view, where text goes in. */
const carets = new Map<number, Extract<ViewReport, { about: 'caret' }>>()

const byId = (id: string) => document.getElementById(id) as HTMLElement
const root = byId('windows')
const connection = byId('connection')
const dark = matchMedia('(prefers-color-scheme: dark)')
const calm = matchMedia('(prefers-reduced-motion: reduce)')

const line = connect({
  open: () => tellSurroundings(),
  message: receive,
  picture: async (data) => {
    const { view, number } = await windows.show(data, (shown, picture, density) => {
      const caret = shown === focused && typing.isComposing() ? carets.get(shown) : undefined
      if (!caret?.field) return picture
      const { x, y, width, height } = caret.field
      const field = { x: x * density, y: y * density, width: width * density, height: height * density }
      return calmComposedText(picture, field, caret.color)
    })
    tell({ type: 'drawn', view, number })
  },
  state(sentence) {
    if (sentence) questions.reset()
    connection.hidden = sentence === null
    connection.textContent = sentence
  },
})
const tell = (message: ToApp) => line.tell(message)

const windows = createWindows(root, (window) => tell({ type: 'close', window }))
const typing = followTyping(byId('typing') as HTMLTextAreaElement, tell, () => menuBar.toggle())
const clipboard = createSystemClipboard()
const backToTyping = () => {
  menuBar.hide()
  if (!questions.isOpen()) typing.focus()
}
const menus = createMenus(backToTyping)
const menuBar = createMenuBar(byId('menu-bar'), menus, (id) => tell({ type: 'menu', id }), backToTyping)
const pickers = createPickers(backToTyping)
const notices = createNotices(byId('notices'), (id, clicked) => tell({ type: 'notice', id, clicked }))
const questions = createQuestions({
  answer: (id, answer) => tell({ type: 'answer', id, answer }),
  list: (id, path) => tell({ type: 'list', id, path }),
  makeFolder: (id, path, name) => tell({ type: 'new-folder', id, path, name }),
  done: backToTyping,
})

document.documentElement.dataset.theme = dark.matches ? 'dark' : 'light'

// --- what the app must know of this window
function tellSurroundings() {
  tell({
    type: 'surroundings',
    width: innerWidth,
    height: innerHeight,
    scale: devicePixelRatio,
    dark: dark.matches,
    reducedMotion: calm.matches,
    visible: document.visibilityState === 'visible',
    active: document.hasFocus(),
  })
}
for (const type of ['resize', 'focus', 'blur']) addEventListener(type, tellSurroundings)
for (const query of [dark, calm]) query.addEventListener('change', tellSurroundings)
document.addEventListener('visibilitychange', tellSurroundings)
addEventListener('focus', () => {
  if (document.activeElement === document.body) typing.focus()
})

// --- what the app tells
let pointer = { x: 0, y: 0 }
followPointer(root, tell, () => typing.focus())
addEventListener('mousemove', ({ clientX, clientY }) => {
  pointer = { x: clientX, y: clientY }
})

function receive(message: ToPage) {
  switch (message.type) {
    case 'scene':
      windows.draw(message.windows, message.scale)
      if (message.windows[0]) followTheme(message.windows[0].background)
      focused = message.focused
      return placeTyping()
    case 'view':
      return receiveReport(message.view, message.report)
    case 'menu':
      return menuBar.set(message.lines)
    case 'question':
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

/** Title bars, menus and dialogs take the app's theme, which need not be the system's. */
function followTheme(background: string) {
  const green = Number.parseInt(background.slice(3, 5), 16)
  document.documentElement.dataset.theme = green < 128 ? 'dark' : 'light'
}

/** The system shows its list of words beside the field that it types into. */
function placeTyping() {
  const place = focused === null ? undefined : carets.get(focused)?.place
  const box = focused === null ? undefined : windows.place(focused)
  if (place && box) typing.moveTo({ ...place, x: box.x + place.x, y: box.y + place.y })
}

function receiveReport(view: number, report: ViewReport) {
  const box = windows.place(view)
  if (!box) return
  if (report.about === 'pointer') return windows.setCursor(view, report.cursor, report.title)
  if (report.about === 'caret') {
    carets.set(view, report)
    return placeTyping()
  }
  // Only the page that someone works in opens what the click asked for.
  if (!document.hasFocus()) return
  if (report.about === 'menu') {
    const lines = editLines(report)
    return menus.open(lines, pointer, (chosen) => {
      const command = lines.find(({ id }) => id === chosen.id)?.command
      if (command === 'paste') void pasteFromMenu()
      else if (command) tell({ type: 'edit', command })
    })
  }
  const place = report.place
    ? { ...report.place, x: box.x + report.place.x, y: box.y + report.place.y }
    : { ...pointer, width: 160, height: 24 }
  pickers.open(report.picker, place, (value) => tell({ type: 'picked', view, id: report.id, value }))
}

/** Reading the clipboard without its keys needs a permission; without it, the app pastes what was copied inside it. */
async function pasteFromMenu() {
  try {
    tell({ type: 'paste', text: await navigator.clipboard.readText(), html: '', files: [] })
  } catch {
    tell({ type: 'edit', command: 'paste' })
  }
}

typing.focus()
