/** Lets callers share the one run that is in flight. Its outcome, good or bad, is never kept for a later call. */
export function singleFlight<Values extends unknown[], Result>(
  operation: (...values: Values) => Result | Promise<Result>,
) {
  let inFlight: Promise<Result> | null = null
  return (...values: Values): Promise<Result> => {
    if (inFlight) return inFlight
    // An async function turns a synchronous throw of the operation into a rejection.
    const run = (async () => operation(...values))()
    // Cleared before any caller receives the outcome: this handler is the first on the promise that callers get.
    const shared = run.finally(() => {
      inFlight = null
    })
    inFlight = shared
    return shared
  }
}
