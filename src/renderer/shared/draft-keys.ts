const FILES = ' files'
const prefixOf = (conversationId: string) => `draft ${conversationId}`

/**
 * Where a member's unsent message of a conversation is stored; null: that of whoever signs in next. All pages of the app
 * share their storage.
 */
export function draftKeys(conversationId: string, memberId: string | null) {
  const text = `${prefixOf(conversationId)}${memberId === null ? '' : ` of ${memberId}`}`
  return { text, files: text + FILES }
}
export const holdsDraftFiles = (key: string) => key.endsWith(FILES)

/** The keys of a conversation's unsent messages, whoever has written them. */
export const storedDrafts = (conversationId: string) =>
  Object.keys(localStorage).filter((key) => `${key} `.startsWith(`${prefixOf(conversationId)} `))
