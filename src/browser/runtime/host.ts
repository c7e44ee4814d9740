import type { BrowserOutcome, BrowserTabInfo } from '../../shared/browser.js'
import { messageOf } from '../../shared/message-of.js'
import type { Caller } from '../../shared/tools.js'
import { browserError } from './browser-error.js'
import { type CommandRun, createCommandQueue } from './command-queue.js'
import { createLedger, EXECUTION_ENDED, failure, isToolCall, ok, sha256, type ToolCall } from './commands.js'
import { messageFor } from './driver/refusals.js'
import { resolveSearchUrl } from './search-url.js'
import type { CommandContext, TabDriver } from './tab-driver.js'
import {
  closeDriver,
  createTabRegistry,
  infoOf,
  newTabId,
  profileKeyOf,
  type Tab,
  type TabRegistryOptions,
  tabNotFound,
} from './tab-registry.js'

export const LOCAL_SCOPE = 'local'
export const MAX_AGENT_TABS = 8
export const IDLE_SLEEP_MS = 10 * 60_000
const SWEEP_MS = 60_000

export interface BrowserHostOptions extends Partial<TabRegistryOptions> {
  createTab: TabRegistryOptions['createTab']
  searchOrigin?: string
  /** Called with the address of each page from which the caller gets words, before it gets them. */
  onAgentPage?(url: string, caller: Caller): void
  /** Where code of the agent's call may run. Undefined: in every page. */
  codeRule?(args: object): CommandContext['mayRunCode']
  /** The limit of one command, its wait in the queue included. */
  timeoutMs?: number
  maxAgentTabs?: number
}

export interface Actor extends Caller {
  /** The call comes from the user: accepted outside a turn, and never recorded in the ledger. */
  user?: boolean
  /** A navigation is over as soon as the new page is there, not when all of it has loaded. */
  untilShown?: boolean
  /** Called with the new tab of `browser_open`, before its page has arrived. */
  onTab?(tabId: string): void
}

export type Execute = (tool: string, args?: unknown, actor?: Actor) => Promise<BrowserOutcome>

/** The actions that replace the tab's page. */
const LEAVING = ['navigate', 'back', 'forward', 'reload']

type QueuedCall = Exclude<ToolCall, { tool: 'browser_tabs' }>

const fingerprintOf = ({ tool, args }: ToolCall) =>
  sha256(JSON.stringify([tool, Object.entries(args).sort(([one], [other]) => (one < other ? -1 : 1))]))

/**
 * The only entry point for browser commands: validates each, runs the agent's one after another and the user's at once,
 * each within a time limit, never runs a change of the agent twice, never lets the agent take away a page that a person
 * uses, and reports in each outcome whether the page may have changed.
 */
export function createBrowserHost({
  createTab,
  onChange = () => {},
  keepTab = () => false,
  canSleep = () => true,
  now = Date.now,
  onAgentPage = () => {},
  codeRule = () => undefined,
  searchOrigin,
  timeoutMs = 30_000,
  maxAgentTabs = MAX_AGENT_TABS,
}: BrowserHostOptions) {
  const tabs = createTabRegistry({ createTab, onChange, keepTab, canSleep, now })
  const ledger = createLedger({
    conflict: '같은 명령 ID에 다른 요청이 들어왔어요.',
    limit: '앱의 명령 기록이 가득 찼어요. 탭 상태를 확인한 뒤 앱을 다시 열어 주세요.',
  })
  const queue = createCommandQueue({ timeoutMs, now, onChange })
  let scope = LOCAL_SCOPE
  let generation = 0
  let active = true
  let disposed = false
  /** Reads are still accepted there after the turn, for its review. */
  let turnScope = LOCAL_SCOPE
  let turnStartedAt = Number.POSITIVE_INFINITY
  const sweepTimer = setInterval(sweep, SWEEP_MS).unref()

  const isOwned = (tab: Tab) => tab.owner === 'agent' && tab.generation === generation

  function getTab(id: string) {
    const tab = tabs.get(id)
    return tab?.scope === scope ? tab : null
  }

  const list = (): BrowserTabInfo[] =>
    tabs
      .all()
      .filter((tab) => tab.scope === scope)
      .map((tab) => ({
        tabId: tab.id,
        profileId: 'default',
        ...infoOf(tab),
        owner: tab.owner,
        owned: isOwned(tab),
        blocked: tab.blocked,
      }))

  async function open(url: string, run: CommandRun, context: CommandContext, onTab?: Actor['onTab']) {
    const id = newTabId()
    context.willChange()
    const driver = await tabs.createDriver(id, run.scope)
    try {
      context.check()
    } catch (error) {
      await closeDriver(driver)
      throw error
    }
    const owner = run.user ? 'user' : 'agent'
    run.tab = tabs.add({ id, driver, scope: run.scope, generation: run.generation, owner, busy: 1 })
    onTab?.(id)
    onChange()
    await tabs.evict(run.scope, maxAgentTabs)
    context.willChange()
    const { hasPage, download } = await driver.navigate(url, context)
    context.check()
    if (hasPage) return { tabId: id, ...driver.info() }
    await tabs.remove(run.tab)
    return { download }
  }

  /** Refuses to take away a page in which a person has typed, or that is on its way to her. */
  function spareUsedTab(tab: Tab, run: CommandRun) {
    if (run.user || !(tab.driver?.hasTyped() || queue.isUsedByUser(tab))) return
    throw browserError('tab_in_use', messageFor('tab_in_use'))
  }

  async function close(tab: Tab, run: CommandRun, context: CommandContext) {
    const visible = keepTab(tab.id) && { visible: true }
    // A success, so that the agent continues instead of retrying.
    if (!run.user && !isOwned(tab)) return { tabId: tab.id, skipped: true, reason: 'not_owned', ...visible }
    const isInUse = () => !run.user && tab.driver?.hasTyped()
    // Once it is taken off the screen, the page's timers slow down.
    if (!run.user && !isInUse()) await tab.driver?.untilSaved()
    if (isInUse()) return { tabId: tab.id, skipped: true, reason: 'in_use', ...visible }
    context.willChange()
    await tabs.remove(tab)
    return { tabId: tab.id, ...visible }
  }

  /** The agent gets words of the page on which a command begins, and of the one on which it ends. */
  async function carryOutForAgent(command: QueuedCall, run: CommandRun, context: CommandContext, actor: Actor) {
    const { args } = command
    if ('url' in args && args.url) onAgentPage(args.url, actor)
    const report = () => onAgentPage(run.tab?.driver?.info().url ?? '', actor)
    const tab = 'tabId' in args && getTab(args.tabId)
    if (tab) onAgentPage(infoOf(tab).url, actor)
    return carryOut(command, run, { ...context, mayRunCode: codeRule(args) }, actor).finally(report)
  }

  async function carryOut({ tool, args }: QueuedCall, run: CommandRun, context: CommandContext, actor: Actor) {
    context.check()
    if (tool === 'browser_open') return open(args.url, run, context, actor.onTab)
    const tab = getTab(args.tabId)
    if (!tab) throw tabNotFound()
    run.tab = tab
    tab.busy += 1
    tab.usedAt = now()
    if (tool === 'browser_close') return close(tab, run, context)

    const leaves = tool === 'browser_act' && LEAVING.includes(args.action)
    if (leaves) spareUsedTab(tab, run)
    // As in every browser, the user's latest navigation replaces the one before.
    if (leaves && run.user) queue.abort((other) => other !== run && other.user && other.tab === tab)
    if (run.user && tool === 'browser_act' && args.action === 'navigate') await tabs.replaceSleeper(tab)
    else await tabs.wake(tab, context)
    context.check()
    const { driver } = tab
    if (!driver) throw tabNotFound()
    let data: object
    if (tool === 'browser_snapshot') data = await driver.snapshot({ ...context, isReviewer: actor.isReviewer }, args)
    else if (tool === 'browser_screenshot') data = await driver.screenshot(context)
    else if (args.action !== 'navigate') data = await driver.act(args, context)
    else {
      context.willChange()
      const { download } = await driver.navigate(args.url, context)
      data = { ...driver.info(), ...(download && { download }) }
    }
    context.check()
    return { tabId: tab.id, ...data }
  }

  function enqueue(command: QueuedCall, actor: Actor, passive: boolean) {
    const { user = false, untilShown = false, signal } = actor
    const run: CommandRun = { scope, generation, user, untilShown, started: false, tab: null }
    return queue.add(run, {
      mayRun: () => !disposed && scope === run.scope && (passive || (active && generation === run.generation)),
      work: (context) => (user ? carryOut : carryOutForAgent)(command, run, context, actor),
      signal,
    })
  }

  function withResolvedAddress(command: QueuedCall): QueuedCall {
    const { tool, args } = command
    if (tool === 'browser_open') return { tool, args: { ...args, url: resolveSearchUrl(args.url, searchOrigin) } }
    if (tool !== 'browser_act' || args.action !== 'navigate') return command
    return { tool, args: { ...args, url: resolveSearchUrl(args.url, searchOrigin) } }
  }

  const execute: Execute = async (tool, args = {}, actor = {}) => {
    const call = { tool, args }
    if (!isToolCall(call)) return failure('invalid_arguments', messageFor('invalid_arguments'))
    const commandId = 'commandId' in call.args ? call.args.commandId : null
    const passive = actor.user === true || (commandId === null && (active || scope === turnScope))
    if (disposed || !(passive || active)) return failure('execution_canceled', EXECUTION_ENDED, 'canceled')
    if (call.tool === 'browser_tabs') {
      const tabs = list()
      if (!actor.user) for (const { url } of tabs) onAgentPage(url, actor)
      return ok({ tabs })
    }

    let command: QueuedCall
    try {
      command = withResolvedAddress(call)
    } catch (error) {
      return failure('invalid_url', messageOf(error))
    }
    const entry = passive ? null : { key: `${profileKeyOf(scope)}:${commandId}`, fingerprint: fingerprintOf(call) }
    const known = entry && ledger.lookUp(entry.key, entry.fingerprint)
    if (known) return known
    if (!actor.user && queue.isBlocked(scope)) {
      return failure('tab_busy', '앞 명령의 결과를 확인하고 있어요. 탭 상태를 확인해 주세요.')
    }
    const outcome = enqueue(command, actor, passive)
    if (entry) ledger.record(entry.key, entry.fingerprint, outcome)
    return outcome
  }

  function cancel() {
    active = false
    turnStartedAt = Number.POSITIVE_INFINITY
    generation += 1
    // Before the commands end: their tabs may close the connection.
    for (const { driver } of tabs.all()) driver?.rest()
    queue.abort(({ user }) => !user)
    onChange()
  }

  function cancelAll() {
    cancel()
    queue.abort()
  }

  async function sweep() {
    const time = now()
    for (const tab of tabs.all()) {
      if (tab.scope === scope && keepTab(tab.id)) tab.usedAt = time
      else if (tab.usedAt < turnStartedAt && time - tab.usedAt >= IDLE_SLEEP_MS) {
        await tabs.sleep(tab).catch((error) => console.warn('[browser] 탭을 재우지 못했어요:', messageOf(error)))
      }
    }
  }

  return {
    execute,
    /** The tabs of other scopes stay open, but can't be accessed. */
    setScope(next: string | null) {
      if ((next || LOCAL_SCOPE) === scope) return
      cancelAll()
      scope = next || LOCAL_SCOPE
    },
    begin() {
      cancel()
      active = true
      turnStartedAt = now()
      turnScope = scope
      onChange()
    },
    /** Ends the agent's turn and aborts its commands. The user's commands continue; tabs and logins stay. */
    cancel,
    list,
    getTab,
    /** Closes the tab at once, whatever its owner and its running commands. */
    async closeUserTab(id: string) {
      const tab = getTab(id)
      if (!tab) return
      tab.driver?.cancel()
      await tabs.remove(tab)
    },
    async dispose() {
      cancelAll()
      disposed = true
      clearInterval(sweepTimer)
      ledger.clear()
      await Promise.all(tabs.all().map(tabs.remove))
      await queue.drain()
    },
    binding: () => ({ profileKey: profileKeyOf(scope), generation, active: active && !disposed }),
    /** Registers an existing page as a tab of the user, and returns its id. */
    adoptTab(driver: TabDriver) {
      const { id } = tabs.add({ id: newTabId(), driver, scope, generation, owner: 'user', busy: 0 })
      onChange()
      return id
    },
    drain: queue.drain,
    /** Marks the tab as used and wakes it; rejects when the wake fails. */
    async touch(id: string) {
      const tab = getTab(id)
      if (!tab) return false
      tab.usedAt = now()
      await tabs.wake(tab)
      return true
    },
    sweep,
  }
}

export type BrowserHost = ReturnType<typeof createBrowserHost>
