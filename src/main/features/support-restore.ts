import { join } from 'node:path'
import type { Services } from '../../runtime/services.js'
import { messageOf } from '../../shared/message-of.js'
import { restoreConversations } from '../../tasks/conversation-restore.js'
import { shopCookie } from '../shop-cookie.js'
import type { TaskRegistry } from '../tasks/task-registry.js'

const FIRST_MS = 20_000
/** The user may be signing in right now. */
const SOON_MS = 60_000
const SOON_RETRIES = 5
const LATER_MS = 300_000

/** Polls the server for recovered conversations until it has responded once. */
export function scheduleSupportRestore(
  services: Pick<Services, 'shell' | 'config' | 'userDataDir' | 'conversations'>,
  tasks: TaskRegistry,
  { restore = restoreConversations } = {},
) {
  const { userDataDir, conversations } = services
  const { wrenfieldUrl } = services.config
  let retries = 0

  const schedule = (waitMs: number) => {
    if (!tasks.closing) setTimeout(() => void attempt(), waitMs).unref()
  }

  const getCookie = () => shopCookie(services, tasks)

  async function attempt() {
    if (tasks.closing) return
    const markerFile = join(userDataDir, 'conversation-restore.json')
    try {
      const { imported, retry } = await restore({ wrenfieldUrl, getCookie, store: conversations, markerFile })
      if (imported > 0) tasks.scheduleTaskState()
      if (!retry) return
    } catch (error) {
      console.warn('[conversation-restore] 실패:', messageOf(error))
    }
    schedule(++retries <= SOON_RETRIES ? SOON_MS : LATER_MS)
  }

  schedule(FIRST_MS)
}
