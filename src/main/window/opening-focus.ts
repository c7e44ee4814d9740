import type { TaskRuntime } from '../../runtime/task-interfaces.js'
import type { TaskRegistry } from '../tasks/task-registry.js'
import type { WindowFrame } from './window-frame.js'

/**
 * Where the keyboard is while a task opens: in the title bar's page, with no control focused. Otherwise what the user
 * types ahead would end up in the former task, or press a button.
 */
export function createOpeningFocus(
  { pages }: Pick<WindowFrame, 'pages'>,
  tasks: Pick<TaskRegistry, 'activeRuntime' | 'closing'>,
) {
  let opening: TaskRuntime | null = null

  return {
    begin(runtime: TaskRuntime) {
      opening = runtime
      pages.titleBar.focus()
      pages.titleBar.executeJavaScript('document.activeElement?.blur()').catch(() => {})
    },
    /** Gives the keyboard to the message box, unless the user has gone elsewhere. */
    end(runtime: TaskRuntime) {
      // A task may still be opening while the app quits and its pages go.
      if (runtime !== opening || tasks.closing) return
      opening = null
      if (runtime !== tasks.activeRuntime || runtime.closed) return
      if (![pages.rail, ...runtime.webPages()].some((page) => page.isFocused())) runtime.focusChat()
    },
  }
}

export type OpeningFocus = ReturnType<typeof createOpeningFocus>
