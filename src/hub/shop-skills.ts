import { messageOf } from '../shared/message-of.js'
import { fieldsOf } from '../shared/read-value.js'
import { hasSkills, writeSkills } from './skill-files.js'

const LONGEST_REASON = 120

export interface SkillServer {
  listSkills(tenantId: string): Promise<{ skills?: unknown }>
}

export type HubLog = (event: string, data: object) => void

export function logHubFailure(log: HubLog, event: string, error: unknown) {
  if (fieldsOf(error).code !== 'offline') log(event, { reason: messageOf(error).slice(0, LONGEST_REASON) })
}

/** Keeps the skills of each shop in the folder where agents work for it. */
export function createShopSkills({
  folderOf,
  common,
  log = () => {},
}: {
  folderOf(tenantId: string): string
  /** The folder that all shops shared in earlier versions. Old conversations go on there. */
  common: string
  log?: HubLog
}) {
  /** By shop, as received in this run. */
  const received = new Map<string, unknown>()
  /** The last request for each shop. The answers to earlier ones are dropped. */
  const newest = new Map<string, symbol>()
  /** The shop for which each task works in the common folder. */
  const inCommon = new Map<string, string>()
  const waiting = new Set<() => void>()

  /** While two shops meet there, the folder has the skills of none. */
  function fillCommon() {
    const [tenantId, another] = new Set(inCommon.values())
    if (tenantId === undefined) return
    try {
      writeSkills(common, another === undefined ? received.get(tenantId) : [])
    } catch (error) {
      logHubFailure(log, 'skills.sync_failed', error)
    }
  }

  return {
    /** Whether the shop's folder holds skills, of this run or an earlier one. */
    has: (tenantId: string) => hasSkills(folderOf(tenantId)),
    isCurrent: (tenantId: string) => received.has(tenantId),
    /** Resolves when the shop's skills have been received in this run, by whichever request. */
    arrival: (tenantId: string) =>
      new Promise<void>((resolve) => {
        const check = () => {
          if (!received.has(tenantId)) return
          waiting.delete(check)
          resolve()
        }
        waiting.add(check)
        check()
      }),

    /** Returns null when it failed, or when a newer call for the shop has superseded it. The old skills stay then. */
    async sync(server: SkillServer, tenantId: string) {
      const own = Symbol()
      newest.set(tenantId, own)
      try {
        const { skills } = await server.listSkills(tenantId)
        if (newest.get(tenantId) !== own) return null
        const result = writeSkills(folderOf(tenantId), skills)
        received.set(tenantId, skills)
        if ([...inCommon.values()].includes(tenantId)) fillCommon()
        for (const check of waiting) check()
        const [written, removed] = [result.written.length, result.removed.length]
        if (written + removed > 0) log('skills.sync', { written, removed })
        return result
      } catch (error) {
        logHubFailure(log, 'skills.sync_failed', error)
        return null
      }
    },

    /** Removes a shop's skills: nobody who may see them is signed in any more. */
    clear(tenantId: string) {
      newest.delete(tenantId)
      received.delete(tenantId)
      try {
        if (hasSkills(folderOf(tenantId))) writeSkills(folderOf(tenantId), [])
        if ([...inCommon.values()].includes(tenantId)) fillCommon()
      } catch (error) {
        logHubFailure(log, 'skills.clear_failed', error)
      }
    },

    /** A task's next session works for this shop in the common folder; empty: for none. */
    enterCommon(taskId: string, tenantId: string) {
      inCommon.set(taskId, tenantId)
      fillCommon()
    },
    leaveCommon(taskId: string) {
      if (inCommon.delete(taskId)) fillCommon()
    },
  }
}

export type ShopSkills = ReturnType<typeof createShopSkills>
