const FILES = ' files'

/** Where the unsent message of a conversation is stored. All pages of the app share their storage. */
export const draftKeys = (conversationId: string) => ({
  text: `draft ${conversationId}`,
  files: `draft ${conversationId}${FILES}`,
})
export const holdsDraftFiles = (key: string) => key.endsWith(FILES)
