const prefixOf = (conversationId: string) => `draft ${conversationId}`

/**
 * Where a member's unsent text of a conversation is stored; null: that of whoever signs in next. All pages of the app
 * share their storage.
 */
export const draftKey = (conversationId: string, memberId: string | null) =>
  `${prefixOf(conversationId)}${memberId === null ? '' : ` of ${memberId}`}`

/** The keys of a conversation's unsent texts, whoever has written them. */
export const storedDrafts = (conversationId: string) =>
  Object.keys(localStorage).filter((key) => `${key} `.startsWith(`${prefixOf(conversationId)} `))
