/** The task's connection to the hub, which also serves the Vexly phone chat. */
export interface HubStatus {
  state: 'off' | 'connecting' | 'password_needed' | 'unreachable' | 'ready'
  shopMatched: boolean
  role: string | null
  /** The address with which the member is signed in to the shop. */
  email?: string | null
}

export interface VexlyConversation {
  id: string
  title: string
  updatedAt: string
}
