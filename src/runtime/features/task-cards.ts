import { readCookieHeader } from '../../product/login/desktop-token.js'
import { fieldsOf } from '../../shared/read-value.js'
import { builtInCards, createTaskCardsClient } from '../../tasks/task-cards-client.js'
import type { Services } from '../services.js'
import type { TaskCardsFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

const FLUSH_MS = 30_000

/** Gives the empty chat its cards for the task's shop, and reports their use. */
export function addTaskCards(
  { config: { wrenfieldUrl } }: Pick<Services, 'config'>,
  parts: Pick<TaskParts, 'task' | 'runtime' | 'requests' | 'cleanUp' | 'webApp' | 'chat' | 'shop'>,
): TaskCardsFeature {
  const { task, runtime, requests, cleanUp, webApp, chat, shop } = parts
  // The last events are posted when the page has already closed.
  const { cookies } = webApp.page.session
  const client = createTaskCardsClient({
    wrenfieldUrl,
    fallback: builtInCards(),
    getShop: shop.cardShop,
    async getCookie() {
      // By then the login has been copied into the task's partition.
      await runtime.ready
      return readCookieHeader(cookies, wrenfieldUrl)
    },
  })
  const timer = setInterval(client.flush, FLUSH_MS).unref()
  cleanUp.push(() => {
    clearInterval(timer)
    return client.flush()
  })
  let lastNotifiedCardShop = JSON.stringify(shop.cardShop())

  requests.handle('agent.getTaskCards', client.getCards)
  requests.handle('agent.getTaskCardVisibility', chat.isVisible)
  requests.on('agent.queueTaskCardEvent', (_event, cardEvent) => client.queueEvent(cardEvent))

  return {
    flushTaskCards: client.flush,
    promptSent(cardEvent) {
      if (fieldsOf(cardEvent).type === 'sent') client.queueEvent(cardEvent)
    },
    followShop() {
      const cardShop = shop.cardShop()
      if (JSON.stringify(cardShop) === lastNotifiedCardShop) return
      lastNotifiedCardShop = JSON.stringify(cardShop)
      task.sendToChat('agent.onTaskCardShopChanged', cardShop)
    },
  }
}
