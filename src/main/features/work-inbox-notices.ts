import { join } from 'node:path'
import { readJsonFile, writeFileAtomically } from '../../base/atomic-file.js'
import { unnamedShop } from '../../product/shop-pin.js'
import { createWorkInboxNotifier, noticeOf, pageOf, type WorkInboxSignal } from '../../product/work-inbox.js'
import type { Services } from '../../runtime/services.js'
import type { MemberShop, ShopWork } from '../../runtime/shop/member-shops.js'
import { fieldsOf } from '../../shared/read-value.js'
import type { ShellNotification } from '../../shell/shell.js'
import { showWindow } from '../window/window-frame.js'

const SIGNALS = '/api/work-inbox/signals?status=open&limit=20'
const LONGEST_REQUEST_MS = 30_000

/** Shows desktop notices when something needs the user in one of the shops that open tasks show. */
export function createWorkInboxNotices(
  {
    shell,
    window,
    config,
    userDataDir,
    uiState,
  }: Pick<Services, 'shell' | 'window' | 'config' | 'userDataDir' | 'uiState'>,
  /** Shows a line in the chat on screen. */
  noticeInChat: (text: string) => void,
) {
  const stateFile = join(userDataDir, 'work-inbox-notify.json')
  /**
   * Without a reference a notification is garbage-collected, and its click event lost. Kept after `close` too: on Windows
   * that is also emitted when the notification moves to the notification centre, where it can still be clicked.
   */
  const clickable = new Set<ShellNotification>()
  const openShops = new Set<MemberShop>()
  const hasManyShops = () => new Set([...openShops].map(({ tenantId }) => tenantId)).size > 1
  const isWanted = () => uiState.workInboxNotify() && !window.isDestroyed()

  function readState() {
    const file = readJsonFile(stateFile)
    if (file.state !== 'damaged') return file.state === 'read' ? fieldsOf(file.value) : {}
    console.warn(`[work-inbox] 알림 기록을 읽지 못해 알림을 보내지 않아요. 파일을 지워 주세요: ${stateFile}`)
    throw file.error
  }
  const storeOf = (tenantId: string) => ({
    load() {
      const { shops, ids } = readState()
      // Earlier versions kept one list for all shops.
      return fieldsOf(shops)[tenantId] ?? { ids }
    },
    save(state: object) {
      const { shops, ids } = readState()
      const next = { ids, shops: { ...fieldsOf(shops), [tenantId]: state } }
      writeFileAtomically(stateFile, `${JSON.stringify(next)}\n`)
    },
  })

  function notify(shop: MemberShop, item: WorkInboxSignal, extraCount: number) {
    if (!isWanted()) return false
    const notice = new shell.Notification(noticeOf(item, extraCount, hasManyShops() ? shop.name : null))
    clickable.add(notice)
    notice.on('click', () => {
      clickable.delete(notice)
      if (window.isDestroyed()) return
      showWindow(window)
      if (shop.open(pageOf(item, config.wrenfieldUrl))) return
      const name = shop.name ?? unnamedShop(shop.tenantId)
      noticeInChat(`'${name}' 쇼핑몰을 열면 알림의 일을 볼 수 있어요.`)
    })
    notice.show()
    return true
  }

  return {
    /** Polls at once, and then regularly. */
    begin(shop: MemberShop): ShopWork {
      const notifier = createWorkInboxNotifier({
        async fetchSignals() {
          if (!isWanted() || !shell.Notification.isSupported()) return { status: 503 }
          const response = await shop.request(SIGNALS, { limitMs: LONGEST_REQUEST_MS })
          return response && { status: response.status, items: fieldsOf(await response.json()).items }
        },
        notify: (item, extraCount) => notify(shop, item, extraCount),
        store: storeOf(shop.tenantId),
      })
      openShops.add(shop)
      notifier.start()
      return {
        end() {
          openShops.delete(shop)
          notifier.stop()
        },
      }
    },
  }
}
