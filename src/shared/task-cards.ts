/** A suggestion on the empty chat page. Cards of the server may bring further fields. */
export interface TaskCard {
  id: string
  category: string
  emoji: string
  title: string
  detail: string
  /** "{쇼핑몰}" stands for the shop's name; other placeholders stay for the user. */
  promptTemplate: string
  slots: string[]
  approval: string
  signal: { kind: string; params: Record<string, number> } | null
  advertiserCount: number | null
  requestCount: number | null
  reason?: string | null
}

export interface TaskCardSet {
  version: string | null
  generatedAt: string
  cards: TaskCard[]
  shop: string | null
  shopName: string | null
}

export interface TaskCardEvent {
  cardId: string
  version: string | null
  type: 'shown' | 'clicked' | 'sent' | 'dismissed'
  /** ISO time in UTC. */
  at: string
  shop?: string
}
