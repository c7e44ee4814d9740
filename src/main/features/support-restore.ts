import { join } from 'node:path'
import type { Services } from '../../runtime/services.js'
import type { Member, ShopWork } from '../../runtime/shop/member-shops.js'
import { messageOf } from '../../shared/message-of.js'
import { restoreConversations } from '../../tasks/conversation-restore.js'

const FIRST_MS = 20_000
const SOON_MS = 60_000
const SOON_RETRIES = 5
const LATER_MS = 300_000

/** Asks the server once for each member whose conversations the support team may have recovered. */
export function createSupportRestore(
  { userDataDir, conversations }: Pick<Services, 'userDataDir' | 'conversations'>,
  onImported: () => void,
  { restore = restoreConversations } = {},
) {
  const markerFile = join(userDataDir, 'conversation-restore.json')
  const answered = new Set<string>()

  return {
    begin({ id, request }: Pick<Member, 'id' | 'request'>): Pick<ShopWork, 'end'> {
      let retries = 0
      let timer: NodeJS.Timeout | undefined
      const schedule = (waitMs: number) => {
        timer = setTimeout(() => void attempt(), waitMs).unref()
      }
      let hasEnded = false

      async function attempt() {
        if (answered.has(id)) return
        try {
          const { imported, retry } = await restore({ memberId: id, request, store: conversations, markerFile })
          if (imported > 0) onImported()
          if (!retry) return void answered.add(id)
        } catch (error) {
          console.warn('[conversation-restore] 실패:', messageOf(error))
        }
        if (!hasEnded) schedule(++retries <= SOON_RETRIES ? SOON_MS : LATER_MS)
      }

      schedule(FIRST_MS)
      return {
        end() {
          hasEnded = true
          clearTimeout(timer)
        },
      }
    },
  }
}
