/** Preferences for pages of others: the user can end a page's chain of dialogs. */
export const SAFE_DIALOGS = { safeDialogs: true, safeDialogsMessage: '이 페이지의 메시지 그만 보기' }
