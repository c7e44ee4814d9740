/**
 * Returns whether a key belongs to the syllable that an input method is composing. Some of them send the Enter that ends
 * it with `isComposing` already false; it has code 229.
 */
export const isComposing = (event: Pick<KeyboardEvent, 'isComposing' | 'keyCode'>): boolean =>
  event.isComposing || event.keyCode === 229
