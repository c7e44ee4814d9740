import { join } from 'node:path'
import { createTalvern } from '../../hub/talvern.js'
import { createTokenStore, type TalvernTokenStore } from '../../hub/talvern-token-store.js'
import type { NamedShop } from '../../product/shop-pin.js'
import type { Config } from '../../shared/config.js'
import type { HubStatus } from '../../shared/hub.js'
import { messageOf } from '../../shared/message-of.js'
import type { Shell } from '../../shell/shell.js'
import { runStep } from '../run-step.js'

export const HUB_OFF: HubStatus = { state: 'off', shopMatched: false, role: null }

type Ask = (path: string, options?: { limitMs?: number }) => Promise<Response | null>

/** A member who is signed in to an open task, with the one login to the hub that all her tasks share. */
export interface Member {
  readonly id: string
  /** Asks the shop's server as this member, in whichever shop. Null when no task could speak for her. */
  request: Ask
  readonly hub: Omit<ReturnType<typeof createTalvern>, 'forgetIdentity' | 'dispose'>
  hubStatus(): HubStatus
  /** Connects to the hub unless that is done, under way, or waiting for her password. Never fails. */
  connectHub(): Promise<void>
}

/** A member in one of her shops, for as long as an open task shows it. */
export interface MemberShop {
  readonly member: Member
  readonly tenantId: string
  readonly name: string | null
  /**
   * Asks the shop's server as this member in this shop. Null when no task could speak for both, from the question to
   * the answer.
   */
  request: Ask
  /** Brings a task to the screen that has this shop open, and shows one of the shop's pages there. False without one. */
  open(url: string): boolean
}

/** A task's web app, as a way to speak for the member and the shop that it shows. */
export interface WebApp {
  cookieHeader(): Promise<string>
  request(path: string, options?: { limitMs?: number }): Promise<Response>
  /** The member or the shop may have changed since the server was last asked. */
  isOutdated(): boolean
  /** Resolves when every change of the login has been checked. */
  settled(): Promise<void>
  isOnScreen(): boolean
  open(url: string): void
  hubChanged(status: HubStatus): void
}

/** What a feature does for a member's shop, from the first task that shows it to the last. */
export interface ShopWork {
  /** The hub accepts the member's requests, for the first time or again. */
  hubReady?(): void
  /** `signedOut`: she has left; otherwise the shop's last task was closed or shows another shop, or her login ran out. */
  end(signedOut: boolean): void
}

interface OpenMember extends Member {
  /** With which she is signed in to the shop. */
  email: string | null
  work: Pick<ShopWork, 'end'> | null
  /** The shop that was opened last: the hub notes it for this device. */
  lastTenant: string | null
  /** `forget`: also deletes the stored login. */
  close(forget: boolean): void
}
interface OpenShop extends MemberShop {
  name: string | null
  works: ShopWork[]
}
interface ShownLogin {
  memberId: string
  email?: string | null
  shop: NamedShop | null
}
interface Entry {
  webApp: WebApp
  member: OpenMember | null
  shop: OpenShop | null
}

/**
 * Knows which members and shops the open tasks show. Whatever belongs to one of them is asked for, stored and shown
 * through its record here, so that login, server and page can't be of two shops. `begin` starts the features' work for a
 * shop, `beginMember` what doesn't depend on one.
 */
export function createMemberShops(
  { config, userDataDir, shell }: { config: Config; userDataDir: string; shell: Pick<Shell, 'safeStorage'> },
  begin: (shop: MemberShop) => ShopWork[],
  {
    beginMember = () => null,
    fetch = globalThis.fetch,
  }: { beginMember?(member: Member): OpenMember['work']; fetch?: typeof globalThis.fetch } = {},
) {
  const entries = new Set<Entry>()
  const members = new Map<string, OpenMember>()
  const shops = new Map<string, OpenShop>()
  /** Kept while the app runs: without the system's keychain a login is in memory only. */
  const logins = new Map<string, TalvernTokenStore>()

  /** The one on screen first. */
  const speakers = (matches: (entry: Entry) => boolean) =>
    [...entries].filter(matches).sort((a, b) => Number(b.webApp.isOnScreen()) - Number(a.webApp.isOnScreen()))

  /** Returns the first answer during which a web app has shown the same member, and the same shop if that matters. */
  async function askAny<Answer>(matches: (entry: Entry) => boolean, ask: (webApp: WebApp) => Promise<Answer>) {
    for (const entry of speakers(matches)) {
      const { webApp } = entry
      const speaks = async () => {
        await webApp.settled()
        return entries.has(entry) && matches(entry) && !webApp.isOutdated()
      }
      if (!(await speaks())) continue
      const answer = await ask(webApp).catch(() => null)
      // The login may have changed meanwhile.
      if (answer !== null && (await speaks())) return answer
    }
    return null
  }

  function openMember(id: string): OpenMember {
    let status = HUB_OFF
    const tokenStore = logins.get(id) ?? createTokenStore(join(userDataDir, 'talvern-token.bin'), shell.safeStorage, id)
    logins.set(id, tokenStore)
    const isHers = (entry: Entry) => entry.member === member
    const hub = createTalvern({
      baseUrl: config.talvernUrl,
      fetch,
      tokenStore,
      getCookie: async () => (await askAny(isHers, (webApp) => webApp.cookieHeader())) ?? '',
      getTenantId: () => member.lastTenant,
      deviceName: 'desktop',
      onStatus(next) {
        const isReady = next.state === 'ready' && status.state !== 'ready'
        status = next
        for (const { webApp } of speakers(isHers)) webApp.hubChanged(member.hubStatus())
        if (!isReady) return
        for (const shop of shops.values()) if (shop.member === member) notifyReady(shop)
      },
    })
    const member: OpenMember = {
      id,
      hub,
      email: null,
      work: null,
      lastTenant: null,
      request: (path, options) => askAny(isHers, (webApp) => webApp.request(path, options)),
      hubStatus: () => ({ ...status, email: member.email }),
      async connectHub() {
        const { state } = status
        if (state === 'connecting' || state === 'password_needed') return
        await (state === 'ready' ? hub.syncShop() : hub.connect()).catch((error) =>
          console.warn('[hub] 연결하지 못했어요:', messageOf(error)),
        )
      },
      close(forget) {
        if (forget) void hub.forgetIdentity()
        hub.dispose()
      },
    }
    return member
  }

  function notifyReady({ works }: OpenShop) {
    for (const work of works) void runStep('shop', () => work.hubReady?.())
  }

  function openShop(member: OpenMember, tenantId: string, name: string | null): OpenShop {
    // Compared by id: a notice may outlive this record, and the shop be open again.
    const shows = (entry: Entry) => entry.shop?.tenantId === tenantId && entry.member?.id === member.id
    return {
      member,
      tenantId,
      name,
      works: [],
      request: (path, options) => askAny(shows, (webApp) => webApp.request(path, options)),
      open(url) {
        const [speaker] = speakers(shows)
        speaker?.webApp.open(url)
        return speaker !== undefined
      },
    }
  }

  /** Ends what no task shows any more. */
  function closeUnused({ member, shop }: Pick<Entry, 'member' | 'shop'>, hasLeft: boolean) {
    const isOpen = (matches: (entry: Entry) => boolean) => [...entries].some(matches)
    const isGone = member !== null && !isOpen((entry) => entry.member === member)
    if (shop && !isOpen((entry) => entry.shop === shop)) {
      shops.delete(keyOf(shop.member.id, shop.tenantId))
      for (const work of shop.works) void runStep('shop', () => work.end(hasLeft && isGone))
    }
    if (!isGone) return
    members.delete(member.id)
    void runStep('member', () => member.work?.end(hasLeft))
    member.close(hasLeft)
  }

  const keyOf = (memberId: string, tenantId: string) => JSON.stringify([memberId, tenantId])

  function show(entry: Entry, who: ShownLogin | null, hasEnded = false) {
    const before = { ...entry }
    const member = who && (members.get(who.memberId) ?? openMember(who.memberId))
    if (member) member.email = who?.email ?? null
    if (member && !members.has(member.id)) {
      members.set(member.id, member)
      member.work = beginMember(member)
    }
    const { tenantId = null, name = null } = who?.shop ?? {}
    const key = member && tenantId ? keyOf(member.id, tenantId) : null
    const known = key ? shops.get(key) : undefined
    const shop = member && tenantId ? (known ?? openShop(member, tenantId, name)) : null
    if (shop) shop.name = name ?? shop.name
    if (member === before.member && shop === before.shop) return
    Object.assign(entry, { member, shop })
    if (member) member.lastTenant = tenantId
    if (key && shop && !known) {
      shops.set(key, shop)
      shop.works = begin(shop)
      if (member?.hubStatus().state === 'ready') notifyReady(shop)
    }
    entry.webApp.hubChanged(member?.hubStatus() ?? HUB_OFF)
    void member?.connectHub()
    closeUnused(before, member !== before.member && !hasEnded)
  }

  return {
    /** Adds a task's web app. */
    enter(webApp: WebApp) {
      const entry: Entry = { webApp, member: null, shop: null }
      entries.add(entry)
      return {
        /** Called with each answer of the server; null: no member is signed in. `hasEnded`: nobody has signed out. */
        show: (who: ShownLogin | null, hasEnded?: boolean) => show(entry, who, hasEnded),
        member: (): Member | null => entry.member,
        /** The task closes. Its login stays. */
        leave() {
          if (entries.delete(entry)) closeUnused(entry, false)
        },
      }
    },
    find: (tenantId: string, memberId?: string): MemberShop | undefined =>
      [...shops.values()].find(
        (shop) => shop.tenantId === tenantId && (memberId === undefined || shop.member.id === memberId),
      ),
    member: (id: string): Member | undefined => members.get(id),
  }
}

export type MemberShops = ReturnType<typeof createMemberShops>
