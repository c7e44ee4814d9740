/** The listeners of one event, called in the order in which they were added. They live as long as the page. */
export function createListeners<Values extends unknown[] = []>() {
  const listeners: ((...values: Values) => void)[] = []
  return {
    add(listener: (...values: Values) => void) {
      listeners.push(listener)
    },
    emit(...values: Values) {
      for (const listener of listeners) listener(...values)
    },
  }
}
