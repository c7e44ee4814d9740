/*
 * Starts the page in a fixed order: the account is read, the frame is built from it, and the
 * router gets the frame's main element and the table of routes. Once the first view is shown, the
 * page listens to the server's change events and has the router refresh on them. If one of these
 * awaited steps fails, the body is replaced with the error message and a button that reloads.
 */
import { showAdCampaign, showAds } from './ads.js'
import { editCampaign, newCampaign } from './campaign-form.js'
import { showCampaign, showCampaigns } from './campaigns.js'
import { newCoupon } from './coupon-form.js'
import { showCoupons } from './coupons.js'
import { showCreatives } from './creatives.js'
import { el } from './element.js'
import { createFrame } from './frame.js'
import { showMessages } from './messages.js'
import { showOrderAlerts } from './order-alerts.js'
import { showOrders } from './orders.js'
import { showOverview } from './overview.js'
import { showReports } from './reports.js'
import { readAccount } from './requests.js'
import { createRouter } from './router.js'
import { showVideoEditor } from './video-editor.js'

/** Shows what changed in the shop, also while the user looked elsewhere. */
function followChanges(refresh: () => void) {
  let changes: EventSource | undefined
  // Closes the old stream before it may open a new one, so at most one is open. A hidden page
  // returns in between and holds none.
  const follow = () => {
    changes?.close()
    if (document.hidden) return
    changes = new EventSource('/changes')
    changes.addEventListener('message', refresh)
  }
  follow()
  document.addEventListener('visibilitychange', () => {
    follow()
    // Messages sent while the page was hidden didn't arrive, so coming back refreshes at once
    // instead of waiting for the next change.
    if (!document.hidden) refresh()
  })
}

async function start() {
  const account = await readAccount()
  const { main, markSection } = createFrame(account)
  const router = createRouter({
    main,
    onShown: markSection,
    routes: [
      ['/dashboard', showOverview],
      ['/dashboard/meta', showAds],
      ['/dashboard/meta/:id', showAdCampaign],
      ['/crm/campaigns', showCampaigns],
      ['/crm/campaigns/new', newCampaign],
      ['/crm/campaigns/:id', showCampaign],
      ['/crm/campaigns/:id/edit', editCampaign],
      ['/crm/coupons', showCoupons],
      ['/crm/coupons/new', newCoupon],
      ['/creatives', showCreatives],
      ['/crm/messages', showMessages],
      ['/crm/messages/:id', showMessages],
      ['/orders', showOrders],
      ['/orders/alerts', showOrderAlerts],
      ['/reports', showReports],
      ['/video', showVideoEditor],
    ],
  })
  await router.show()
  // Comes after the first view, so a change can't ask for a refresh before there is something to
  // refresh.
  followChanges(() => void router.refresh())
}

start().catch((error: Error) => {
  document.body.replaceChildren(
    el(
      'main',
      { class: 'empty tall' },
      el('h1', {}, '화면을 열지 못했어요'),
      el('p', {}, error.message),
      el('button', { class: 'button', click: () => location.reload() }, '다시 시도'),
    ),
  )
})
