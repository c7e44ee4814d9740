import { mkdirSync } from 'node:fs'
import { withTimeout } from '../../base/with-timeout.js'
import { claudeMemory, commonWorkspace, shopWorkspace } from '../../product/agent-workspace.js'
import { buildCookieHeader } from '../../product/login/desktop-token.js'
import { type IdentityAnswer, tenantLabel } from '../../product/login/member-identity.js'
import { createProductLink, type ProductLinkOptions } from '../../product/product-link.js'
import type { NamedShop } from '../../product/shop-pin.js'
import { runStep } from '../run-step.js'
import type { Services } from '../services.js'
import type { TaskContext } from '../task-context.js'
import type { TaskConversation } from '../task-conversation.js'
import { taskFolder } from '../task-folder.js'
import type { WebAppView } from '../views/web-app-view.js'
import { createConversationShop } from './conversation-shop.js'
import { createIdentityWatch, type IdentityStep, memberOf } from './identity-watch.js'
import type { SharedLogin } from './shared-login.js'
import { createShopKnowledge } from './shop-knowledge.js'

/** The longest time that a request waits for a shop server that doesn't respond. */
const SETTLE_MS = 3_000
const OTHER_MEMBER = '다른 분이 로그인해서 보내지 않았어요.'
const UNKNOWN_SHOP = '지금 열려 있는 쇼핑몰을 확인하지 못했어요. 잠시 뒤 다시 보내 주세요.'

/** The shop that is open in the web app. */
function shopOf(answer: IdentityAnswer | null): NamedShop | null {
  const id = answer?.tenant?.tenantId
  return id ? { tenantId: String(id), name: tenantLabel(answer) } : null
}

/** Connects a task with the shop in its web app: its tools, the signed-in member, and the hub. */
export function createTaskShop(
  services: Pick<Services, 'config' | 'productLogin' | 'userDataDir' | 'memberShops'>,
  { id, state, notice, features, sendToChat }: TaskContext,
  {
    webApp,
    login,
    conversation,
    onIdentityChange,
    onOtherMember,
    isOnScreen,
    openPage,
  }: {
    webApp: WebAppView
    login: Pick<SharedLogin, 'checked'>
    conversation: TaskConversation
    /** Called for another member or shop, which needs an agent session of its own. */
    onIdentityChange(): void
    /** Called when another member has signed in than the one who has used the conversation until now. */
    onOtherMember(): void
    isOnScreen(): boolean
    /** Brings the task to the screen with this page of the web app. */
    openPage(url: string): void
  },
  { proxy }: Pick<ProductLinkOptions, 'proxy'> = {},
) {
  const { config, productLogin, userDataDir } = services
  const { cookies } = webApp.page.session
  const folder = taskFolder(userDataDir, id)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const conversationShop = createConversationShop(folder, conversation, notice)

  const link = createProductLink({
    config,
    login: productLogin,
    folder,
    cookies,
    hasMember: conversation.memberId !== null,
    proxy,
    isMemberKnown: () => identity.settled().then(() => !identity.isOutdated()),
    onState: (change) => state.set({ wrenfield: change }),
    onLoginEnded: () => identity.check(),
  })
  const getTenantId = () => conversationShop.current()?.tenantId ?? null
  const entry = services.memberShops.enter({
    cookieHeader: async () => buildCookieHeader(await cookies.get({ url: config.wrenfieldUrl })),
    request: link.request,
    isOutdated: () => identity.isOutdated(),
    settled: () => identity.settled(),
    isOnScreen,
    open: openPage,
    hubChanged: (status) => sendToChat('hub.onStatus', status),
  })
  /** The folder of the last session. */
  let givenFolder: string | null = null
  const workspaceFolder = () =>
    conversation.isInCommonWorkspace
      ? commonWorkspace(userDataDir)
      : shopWorkspace(userDataDir, conversationShop.current()?.tenantId ?? null)
  const knowledge = createShopKnowledge({ features }, entry.member, getTenantId)
  const identity = createIdentityWatch({
    wrenfieldUrl: config.wrenfieldUrl,
    cookies,
    request: link.request,
    onCookie: link.webSessionChanged,
    onAnswer(answer, step) {
      const member = memberOf(step.key)
      login.checked(member ?? null, { hasEnded: step.hasEnded, owner: conversation.memberId })
      const isOtherMember = member !== undefined && conversation.enterMember(member)
      state.set({ memberId: member || step.hasEnded ? conversation.memberId : null })
      const who = member === undefined ? null : { memberId: member, email: answer?.email ?? null, shop: shopOf(answer) }
      entry.show(who, step.hasEnded)
      conversationShop.setShownShop(shopOf(answer), step.previous !== step.key)
      if (isOtherMember) {
        link.keepToken()
        onOtherMember()
      }
      const isMisplaced = givenFolder !== null && givenFolder !== workspaceFolder()
      // A session that began before the first answer may be another member's, or in another shop's folder. Later changes
      // are reported by themselves.
      if (step.previous === undefined && (isOtherMember || isMisplaced)) onIdentityChange()
      notifyFeatures(step)
    },
    onIdentityChange,
  })

  function notifyFeatures({ previous, key }: IdentityStep) {
    const { taskCards, browser, screen, setup } = features()
    void runStep('task-cards', () => taskCards.followShop())
    void runStep('browser', () => browser.setIdentity(key))
    if (previous && previous !== key) void runStep('screen', () => screen.clearData())
    if (key) void runStep('setup', () => setup.signedIn())
  }

  /** Returns false when the member or the shop at the moment of this call is uncertain. */
  async function confirmLogin() {
    const isFirst = !conversation.pinnedShop()
    const login = await identity.currentLogin()
    const sent = { shop: conversationShop.current(), isKnown: !identity.isOutdated() }
    if (isFirst || !sent.isKnown) identity.check()
    const ready = link.prepareTurn().finally(identity.settled)
    await withTimeout(ready, SETTLE_MS, '렌필드 서버가 제때 답하지 않았어요.').catch((error) =>
      console.warn('[product] 로그인을 확인하지 못했어요:', error.message),
    )
    // A conversation keeps its member and its shop, so it needs no answer about a login that was only renewed.
    if (identity.isOutdated()) return !isFirst && !identity.hasSignedOut()
    if (!isFirst || (await identity.currentLogin()) === login) return true
    // The login changed while the request waited: only a renewed one leaves no doubt.
    return sent.isKnown && sent.shop?.tenantId === conversationShop.current()?.tenantId
  }

  return {
    /** Holds the task's own files. */
    folder,
    link,
    identity,
    /** Who is signed in to the web app. */
    member: entry.member,
    knowledge,
    /** The folder in which the agent works when the task has no project. */
    workspace() {
      givenFolder = workspaceFolder()
      return givenFolder
    },
    /** Where Claude Code keeps its memory; null while nobody is signed in, or without a shop. */
    memoryFolder() {
      const { memberId } = state.get()
      const tenantId = getTenantId()
      return memberId && tenantId ? claudeMemory(userDataDir, memberId, tenantId) : null
    },
    current: conversationShop.current,
    otherShop: conversationShop.otherShop,
    nextRequest: conversationShop.nextRequest,
    forgetShown: conversationShop.forgetShown,
    cardShop: conversationShop.cardShop,
    promptNote: conversationShop.promptNote,

    /**
     * Called before a request is sent to the agent. It applies to the shop that was open when the user sent it,
     * whatever changes later, and belongs to the member of `part`. Returns why it is refused, or null.
     */
    async prepareTurn(sessionSettled: () => Promise<void>, part: number): Promise<string | null> {
      // It was written or spoken by the member before, whose page is about to go.
      const isOtherMember = () => conversation.part !== part
      const isSure = await confirmLogin()
      if (isOtherMember()) return OTHER_MEMBER
      if (isSure) {
        conversation.takeOver()
        conversationShop.pinToShownShop()
      } else if (identity.hasAnswer()) return UNKNOWN_SHOP
      // Another shop or member may have caused a new session just now.
      await sessionSettled()
      if (isOtherMember()) return OTHER_MEMBER
      // Even while the server can't be reached: an agent without its tools can't act on a wrong shop.
      if (!link.source) return null
      if (!isSure) return UNKNOWN_SHOP
      if (conversation.pinnedShop()) return null
      // A web login's tools work for whichever shop is open.
      if (link.source === 'web' && (!identity.hasAnswer() || conversationShop.current())) return UNKNOWN_SHOP
      conversationShop.runWithoutShop()
      return null
    },

    dispose() {
      entry.leave()
      identity.dispose()
      link.dispose()
    },
  }
}

export type TaskShop = ReturnType<typeof createTaskShop>
