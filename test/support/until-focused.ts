import type { Locator } from 'playwright-core'

/** Call this before the keyboard is used: a dialog or a new page hands over the focus a moment after it is seen. */
export const untilFocused = (field: Locator) => field.and(field.page().locator(':focus')).waitFor()
