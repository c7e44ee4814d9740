/** Makes a value when it is first needed. Formatters, for one, take the system longer than a small page takes to load. */
export function onDemand<Value extends object>(make: () => Value): () => Value {
  let made: Value | undefined
  return () => {
    made ??= make()
    return made
  }
}
