import { messageOf } from '../shared/message-of.js'

type Disposer = () => unknown

/** Collects a task's disposers, and runs them in reverse order. One failure doesn't stop the others. */
export function createCleanUp() {
  let disposers: Disposer[] = []
  const release = async (disposer: Disposer) => {
    try {
      await disposer()
    } catch (error) {
      console.warn('[tasks] 자원 정리 실패:', messageOf(error))
    }
  }
  return {
    push(disposer: Disposer) {
      disposers.push(disposer)
    },
    /** Calls every disposer before it returns, and awaits none. */
    run() {
      const taken = disposers.reverse()
      disposers = []
      for (const disposer of taken) void release(disposer)
    },
  }
}

export type CleanUp = ReturnType<typeof createCleanUp>
