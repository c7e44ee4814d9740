import { messageOf } from '../../../shared/message-of.js'

/** For a step that may fail without the window's end. */
export const logFailure = (error: unknown) => console.warn('[live-window]', messageOf(error))
