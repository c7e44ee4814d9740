/*
 * Turns an untyped action from the toolbar or title bar into calls on the panel's tabs, and
 * answers with a result or a refusal code. Tab switching and closing go straight to `tabs`; page
 * commands pass through `run`, and the Cafe24 login through `logIn`. Both of these remember the
 * scope before they wait, so a late result puts no notice in the panel of another member or shop.
 */
import { randomUUID } from 'node:crypto'
import type { BrowserActionAnswer } from '../shared/browser.js'
import { fieldsOf } from '../shared/read-value.js'
import type { Cafe24Login } from './cafe24-login.js'
import type { PanelTabs } from './panel-tabs.js'

const refuse = (code: string) => ({ ok: false, code })

/** Carries out what the user asks of the work browser in its toolbar and in the title bar. */
export function createPanelActions(tabs: PanelTabs, cafe24Login: Cafe24Login | null) {
  async function logIn(login: Cafe24Login) {
    const isCurrent = tabs.watchScope()
    tabs.noteUse()
    tabs.setNotice('카페24 관리자에 로그인하는 중이에요…')
    // Called without `forAgent`, so a typed password stays in the page for the user to finish
    // with.
    const result = await login()
    if (!isCurrent()) return refuse('execution_canceled')
    if (tabs.isListed(result.tabId)) tabs.bringToFront(result.tabId)
    // A result without a tab id gives a notice that shows whichever tab is in front.
    tabs.setNotice(result.message, result.tabId)
    return { ...result, ok: result.status === 'succeeded' }
  }

  async function run(
    tool: string,
    args: { tabId?: unknown; [name: string]: unknown },
    onTab?: (tabId: string) => void,
  ) {
    const isCurrent = tabs.watchScope()
    tabs.noteUse()
    tabs.setNotice('')
    // Null tells `go` that the page asked to stay. If the user leaves all the same, this function
    // runs a second time, with a new command id.
    const outcome = await tabs.go(args.tabId, async () => {
      const command = { ...args, commandId: randomUUID() }
      const answer = await tabs.host.execute(tool, command, { user: true, untilShown: true, onTab })
      return answer.code === 'unsaved_input' ? null : answer
    })
    if (!outcome) return refuse('unsaved_input')
    const tab = outcome.data?.tabId
    // Only a failure counts: a tab that vanished during the command explains the error, so the
    // user gets no notice of it.
    const isGone = outcome.code && tab !== undefined && !tabs.isListed(tab)
    // The user has gone elsewhere meanwhile, or has closed the tab.
    if (outcome.code === 'execution_canceled' || isGone) return refuse('execution_canceled')
    if (isCurrent()) tabs.setNotice(outcome.message ?? '', tab)
    return outcome
  }

  return async (action: unknown): Promise<BrowserActionAnswer> => {
    const { type, tabId, url } = fieldsOf(action)
    switch (type) {
      case 'new-tab':
        return tabs.newTab()
      case 'select':
        // The web app's own id is accepted as well, and hides the work tabs.
        return tabs.selectTab(tabId) ? { ok: true } : refuse('tab_not_found')
      case 'hide':
        tabs.hide()
        return { ok: true }
      case 'cafe24-login':
        return cafe24Login ? logIn(cafe24Login) : refuse('unavailable')
      case 'close':
        if (!tabs.isListed(tabId)) return refuse('tab_not_found')
        // Noted before the page is asked, so the agent doesn't switch tabs while the user decides.
        tabs.noteUse()
        await tabs.closeAsked(tabId)
        return { ok: true }
      case 'open':
        // At once, since the page may take long or fail to load.
        return run('browser_open', { url }, tabs.bringToFront)
      case 'navigate':
        return run('browser_act', { tabId, action: type, url })
      case 'back':
      case 'forward':
      case 'reload':
        return run('browser_act', { tabId, action: type })
      default:
        return refuse('invalid_arguments')
    }
  }
}
