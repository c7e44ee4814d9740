/**
 * Whether a key belongs to the syllable that an input method is composing. Code 229 marks the Enter that ends it, where
 * `isComposing` is already false with some of them.
 */
export const isComposing = (event: Pick<KeyboardEvent, 'isComposing' | 'keyCode'>): boolean =>
  event.isComposing || event.keyCode === 229
