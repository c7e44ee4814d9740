/** Settles like the operation, or rejects with the sentence after the time limit. The operation itself continues. */
export async function withTimeout<Outcome>(operation: Promise<Outcome>, milliseconds: number, message: string) {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(Object.assign(new Error(message), { timedOut: true })), milliseconds)
  })
  try {
    return await Promise.race([operation, late])
  } finally {
    clearTimeout(timer)
  }
}

export const isTimeout = (error: unknown) => error instanceof Error && 'timedOut' in error
