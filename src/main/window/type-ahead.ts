import type { Services } from '../../runtime/services.js'
import type { TaskRuntime } from '../../runtime/task-interfaces.js'
import type { TaskRegistry } from '../tasks/task-registry.js'
import type { WindowFrame } from './window-frame.js'

/**
 * Keeps what the user types while a task opens. Until that has a message box, a field of the title bar takes the
 * text: its page is the only one that is always there and shown.
 */
export function createTypeAhead(
  { bridge }: Pick<Services, 'bridge'>,
  { pages }: Pick<WindowFrame, 'pages'>,
  tasks: Pick<TaskRegistry, 'runtimeById' | 'activeRuntime' | 'closing'>,
) {
  /** The task that gets the text. */
  let taskId: string | null = null

  function collectFor(id: string | null) {
    taskId = id
    bridge.send(pages.titleBar, 'agent.onTypeAhead', { taskId })
  }
  /** The task itself, or the one on screen when it has failed to start. */
  function takerOf(id: unknown) {
    const runtime = tasks.runtimeById(String(id))
    return runtime && !runtime.closed ? runtime : tasks.activeRuntime
  }

  bridge.on('agent.typedAhead', (_event, id, text) => {
    if (typeof text === 'string') takerOf(id)?.sendToChat('agent.onTypedAhead', text)
  })

  function begin({ id }: TaskRuntime) {
    pages.titleBar.focus()
    collectFor(id)
  }

  return {
    begin,
    /** Begins once the user clicks into the task's chat, if that can't take a text yet. */
    beginOnFocus(runtime: TaskRuntime) {
      let isReady = false
      void runtime.chatReady.then(() => {
        isReady = true
      })
      runtime.chatPage?.on('focus', () => {
        if (!isReady && taskId !== runtime.id) begin(runtime)
      })
    },
    /** Gives the keyboard to the message box, unless the user has gone elsewhere. */
    end({ id }: TaskRuntime) {
      // A task may still be opening while the app quits and its pages go.
      if (id !== taskId || tasks.closing) return
      const task = takerOf(id)
      const isElsewhere = [pages.rail, ...(task?.webPages() ?? [])].some((page) => page.isFocused())
      if (task === tasks.activeRuntime && !isElsewhere) task?.focusChat()
      collectFor(null)
    },
  }
}

export type TypeAhead = ReturnType<typeof createTypeAhead>
