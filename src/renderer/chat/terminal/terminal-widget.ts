import { el } from '../../shared/elements.js'

const FIT_MS = 40
const variable = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(name).trim()

function xtermTheme() {
  const background = variable('--bg') || '#18181D'
  const ink = variable('--ink') || '#F4F4F7'
  return {
    background,
    foreground: ink,
    cursor: ink,
    cursorAccent: background,
    selectionBackground: 'rgba(124, 92, 255, .35)',
  }
}

const addToHead = (element: HTMLElement) =>
  new Promise((resolve, reject) => {
    element.addEventListener('load', resolve)
    element.addEventListener('error', () => reject(new Error('터미널을 열지 못했어요.')))
    document.head.append(element)
  })

/** Loads the terminal library and creates a terminal that fills the pane and uses the page's colours. */
export async function createTerminalWidget(
  pane: HTMLElement,
  { isMac, leave, onFocus }: { isMac: boolean; leave(): void; onFocus(focused: boolean): void },
) {
  await Promise.all([
    addToHead(Object.assign(el('link'), { rel: 'stylesheet', href: 'terminal/xterm.css' })),
    addToHead(Object.assign(el('script'), { src: 'terminal/xterm.js' })),
  ])
  Object.assign(window.xterm.Terminal.strings, {
    promptLabel: '터미널 입력',
    tooMuchOutput: '출력이 길어요. 터미널 화면에서 읽어 주세요.',
  })
  const terminal = new window.xterm.Terminal({
    fontFamily: variable('--mono') || 'Menlo, monospace',
    fontSize: 12,
    lineHeight: 1.15,
    cursorBlink: true,
    scrollback: 5_000,
    macOptionIsMeta: true,
    // For the widths of characters.
    allowProposedApi: true,
    // Programs choose their colours for a dark background.
    minimumContrastRatio: 4.5,
    theme: xtermTheme(),
  })
  // Emoji take two columns, as for the shells: otherwise a line being edited shows other text than will run.
  terminal.loadAddon(new window.xterm.Unicode11Addon())
  terminal.unicode.activeVersion = '11'
  const fitAddon = new window.xterm.FitAddon()
  terminal.loadAddon(fitAddon)
  const screen = el('div')
  pane.replaceChildren(screen)
  terminal.open(screen)
  for (const type of ['focus', 'blur']) terminal.textarea?.addEventListener(type, () => onFocus(type === 'focus'))

  // On platforms where Ctrl copies and pastes, it does so here too; without a selection Ctrl+C still interrupts.
  terminal.attachCustomKeyEventHandler(({ type, ctrlKey, altKey, shiftKey, code }) => {
    if (code === 'Escape' && shiftKey) {
      if (type === 'keydown') leave()
      return false
    }
    const isClipboardKey = code === 'KeyV' || (code === 'KeyC' && terminal.hasSelection())
    return isMac || !ctrlKey || altKey || !isClipboardKey
  })

  function fitXterm() {
    if (!pane.hidden) fitAddon.fit()
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  new ResizeObserver(() => {
    clearTimeout(timer)
    timer = setTimeout(fitXterm, FIT_MS)
  }).observe(pane)
  new MutationObserver(() => {
    terminal.options.theme = xtermTheme()
  }).observe(document.documentElement, { attributeFilter: ['data-theme'] })

  return { terminal, fitXterm }
}

export type TerminalWidget = Awaited<ReturnType<typeof createTerminalWidget>>
