/** The task's link to the member service behind the companion chat. */
export interface HubStatus {
  state: 'off' | 'connecting' | 'password_needed' | 'unreachable' | 'ready'
  shopMatched: boolean
  role: string | null
}

export interface CompanionConversation {
  id: string
  title: string
  updatedAt: string
}
