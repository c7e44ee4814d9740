import type { HubStatus, VexlyConversation } from '../hub.js'
import type { Result } from '../result.js'
import { event, request } from './operations.js'

const fromChat = <Values extends unknown[], Answer>() =>
  request<Values, Answer | { ok: false; error?: string }>({
    from: ['chat'],
    refusal: { ok: false, error: '채팅에서 요청을 보내 주세요.' },
  })

/** Connects the chat page to the hub, through which conversations move to the Vexly phone chat and back. */
export const hub = {
  status: fromChat<[], HubStatus>(),
  login: fromChat<[email: string, password: string], Result>(),
  toVexly: fromChat<[], Result<{ id: string }>>(),
  vexlyList: fromChat<[], Result<{ tenantId: string; shopName: string | null; conversations: VexlyConversation[] }>>(),
  fromVexly: fromChat<[id: string, title: string, tenantId: string], Result<{ id: string }>>(),
  onStatus: event<HubStatus>(),
}
