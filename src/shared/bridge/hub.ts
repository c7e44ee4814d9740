import type { HubStatus, VexlyConversation } from '../hub.js'
import type { Result } from '../result.js'
import { event, fromChat } from './operations.js'

/** Connects the chat page to the hub, through which conversations move to the Vexly phone chat and back. */
export const hub = {
  status: fromChat<[], HubStatus>(),
  login: fromChat<[email: string, password: string], Result>(),
  toVexly: fromChat<[], Result<{ id: string }>>(),
  vexlyList: fromChat<[], Result<{ tenantId: string; conversations: VexlyConversation[] }>>(),
  fromVexly: fromChat<[id: string, title: string, tenantId: string], Result<{ id: string }>>(),
  onStatus: event<HubStatus>(),
}
