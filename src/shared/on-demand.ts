/**
 * Creates a value when it is first needed. Creating a formatter, for example, can take longer than loading a small page.
 */
export function onDemand<Value extends object>(make: () => Value): () => Value {
  let made: Value | undefined
  return () => {
    made ??= make()
    return made
  }
}
