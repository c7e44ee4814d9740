import { isComposing } from '../../shared/keyboard.js'

export type ComposerAction = 'none' | 'newline' | 'send' | 'steer' | 'queue' | 'answer'
type Key = Pick<KeyboardEvent, 'key' | 'isComposing' | 'keyCode' | 'shiftKey' | 'metaKey' | 'ctrlKey'>

/** What a key means in the message box while a turn runs (`busy`) or a card waits for an answer (`asking`). */
export function composerAction(event: Key | null | undefined, { busy = false, asking = false } = {}): ComposerAction {
  if (event?.key !== 'Enter' || isComposing(event)) return 'none'
  if (event.shiftKey) return 'newline'
  const withCommand = event.metaKey || event.ctrlKey
  // A message sent into the turn would interfere with the answer that the agent waits for.
  if (asking && !withCommand) return 'answer'
  if (!busy) return 'send'
  return withCommand ? 'queue' : 'steer'
}
