/** Settles as the operation does, or fails with the sentence when that takes too long. What was begun goes on. */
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
