import type { NamedShop } from '../product/shop-pin.js'
import { buildHandoffContext, buildResumeContext } from '../sessions/resume-context.js'
import { memberItems } from '../shared/member-items.js'
import { messageOf } from '../shared/message-of.js'
import { fieldsOf } from '../shared/read-value.js'
import type { ConversationRecord } from '../shared/tasks.js'
import type { TranscriptItem } from '../shared/transcript.js'
import type { ConversationStore } from '../tasks/conversation-store.js'
import type { TaskContext } from './task-context.js'
import { closeCutOffTurn } from './turn/cut-off-turn.js'

/** A file is written as a whole, so its size is bounded. */
const MAX_SAVED_ITEMS = 5_000
const RETRY_MS = 10_000

type Facts = Omit<Parameters<ConversationStore['save']>[0], 'id' | 'items'>

/** Stores the conversation that the task's chat page sends, and builds its summary for a new session. */
export function createTaskConversation(
  store: Pick<ConversationStore, 'save'> & { setReadOutside(id: string): unknown },
  { id, notice }: Pick<TaskContext, 'id' | 'notice'>,
  record: ConversationRecord | null,
) {
  let stored = record
  let { items, reminder } = closeCutOffTurn(record?.items ?? [])
  /** Makes the summary of what was said before the next prompt, which begins with it, once. */
  let summaryOf: typeof buildHandoffContext = () => ''
  /** What the last prompt took, and for which part of the conversation. */
  let taken = { part: 0, summary: '', reminder: '' }
  /** Set while the last save has failed. It is repeated: the user may have made room on the disk. */
  let unsaved: Facts | null = null
  let retryTimer: ReturnType<typeof setTimeout> | null = null
  /** The shop of the first request, until that is stored. */
  let firstShop: NamedShop | null = null

  let readOutside = record?.readOutside === true

  /** The member whose requests come last, where that member's part begins, and its number in this run. */
  let owner = { memberId: record?.memberId ?? null, memberFrom: record?.memberFrom ?? 0, part: 0 }
  /** Another member who is signed in now, and has sent nothing yet. */
  let visitor: typeof owner | null = null
  let parts = 0
  const present = () => visitor ?? owner
  const ownItems = () => memberItems({ items: items as TranscriptItem[], memberFrom: present().memberFrom })

  /** The project that this task has last stored. */
  let savedProjectId = record?.projectId ?? null

  /** Omits what would overwrite a newer stored value: another running instance, or the rail, may have changed it. */
  function changedFacts(facts: Facts): Facts {
    if (!stored) return facts
    const { pinned: _, projectId = null, projectPath, ...rest } = facts
    // A session that is still opening hasn't reported its model yet.
    const keepsModel = !facts.model && facts.vendor === stored.vendor
    return {
      ...rest,
      ...(keepsModel && { model: stored.model, modelName: stored.modelName }),
      ...(projectId !== savedProjectId && { projectId, projectPath }),
    }
  }

  /** A conversation stays with the shop of its first request. */
  const pinnedShop = (): NamedShop | null =>
    stored?.tenantId ? { tenantId: stored.tenantId, name: stored.tenantName ?? null } : firstShop

  /** It has worked in the folder that all shops shared in earlier versions: its files are there. */
  const isInCommonWorkspace = Boolean(record?.sessionId && !record.shopWorkspace)

  /** Returns false when the conversation isn't stored. */
  function write(facts: Facts, { isRetry = false } = {}): boolean {
    try {
      const pin = stored?.tenantId ? null : firstShop
      const newPin = pin?.tenantId ? { tenantId: pin.tenantId, tenantName: pin.name } : {}
      const place = isInCommonWorkspace ? {} : { shopWorkspace: true }
      const outside = readOutside ? { readOutside } : {}
      const saved = items.slice(-MAX_SAVED_ITEMS)
      const { memberId, memberFrom } = owner
      const member = memberId ? { memberId, memberFrom: Math.max(0, memberFrom - (items.length - saved.length)) } : {}
      const answer = store.save({
        id,
        ...changedFacts(facts),
        ...newPin,
        ...member,
        ...place,
        ...outside,
        items: saved,
      })
      if (unsaved) notice('대화를 저장했어요.')
      unsaved = null
      if (!answer.saved) return false
      stored = answer.record
      savedProjectId = facts.projectId ?? null
      return true
    } catch (error) {
      console.warn('[conversations] 저장하지 못했어요:', messageOf(error))
      // Not for every chunk of an answer.
      if (!unsaved || isRetry) notice('대화를 저장하지 못했어요. 저장 공간을 확인해 주세요.')
      unsaved = facts
      retryTimer ??= setTimeout(() => {
        retryTimer = null
        if (unsaved) write(unsaved, { isRetry: true })
      }, RETRY_MS)
      return false
    }
  }

  return {
    isInCommonWorkspace,

    /** The part of the conversation that the signed-in member's agent knows. It continues no session of another part. */
    get part() {
      return present().part
    },
    /** The member for whom the agent works. */
    get memberId() {
      return present().memberId
    },
    /**
     * Called with each answer about who is signed in. Another member's agent gets nothing of what was said before.
     * Returns whether it is another one.
     */
    enterMember(id: string): boolean {
      if (present().memberId === null) owner.memberId = id
      if (present().memberId === id) return false
      visitor = owner.memberId === id ? null : { memberId: id, memberFrom: items.length, part: ++parts }
      summaryOf = () => ''
      reminder = ''
      return true
    },
    /** Called when the page has saved what was said until the other member signed in. */
    beginPart() {
      if (visitor) visitor.memberFrom = items.length
    },
    /** The signed-in member sends a request: the conversation goes on as that member's. */
    takeOver() {
      owner = present()
      visitor = null
    },

    readOutside: () => readOutside,
    /** Saved at once: after a sudden end the agent still remembers what it has read. */
    noteOutsideReading() {
      readOutside = true
      if (stored) store.setReadOutside(id)
    },

    pinnedShop,
    pinShop(shop: NamedShop) {
      firstShop ??= shop
    },

    /** As it was last saved, for the signed-in member; null before the first message. */
    record: (): ConversationRecord | null =>
      stored && { ...stored, memberFrom: present().memberFrom, items: [...items] },

    /** The page sends the whole list, or what has changed from one position on. */
    save(payload: unknown, facts: Facts): { saved: boolean; count?: number; title?: string } {
      const { id: target, items: changed, from = 0 } = fieldsOf(payload)
      if (target !== id || !Array.isArray(changed)) return { saved: false }
      if (!Number.isInteger(from) || (from as number) < 0 || (from as number) > items.length) return { saved: false }
      items = [...items.slice(0, from as number), ...changed]
      return write(facts) ? { saved: true, count: items.length, title: stored?.title } : { saved: false }
    },

    /** Stores what has changed without a new item. */
    saveFacts(facts: Facts) {
      if (stored) write(facts)
    },

    /** The task closes: the last chance for what could not be saved. */
    dispose({ isDeleted }: { isDeleted: boolean }) {
      if (!isDeleted && unsaved) write(unsaved)
      if (retryTimer) clearTimeout(retryTimer)
    },

    /** For another agent, or the same one in another folder: the task's goal and progress. */
    handOver() {
      const before = summaryOf
      summaryOf = (said) => buildHandoffContext(said) || before(said)
    },
    /** For an agent whose own session is lost. */
    summarize() {
      summaryOf = (said) => buildResumeContext(said)
    },
    history: () => buildHandoffContext(ownItems()),
    /** What the signed-in member and the agent have said to each other. */
    ownItems,

    hasResumeContext: () => summaryOf(ownItems()) !== '',
    /** For the prompt with this request, which the page may have saved already, also from an attempt that failed. */
    takeResumeContext(request: string) {
      const items = ownItems()
      const answered = items.findLastIndex((item) => item?.kind !== 'user')
      const said = items.filter((item, index) => index <= answered || item.kind !== 'user' || item.text !== request)
      taken = { part: present().part, summary: summaryOf(said), reminder }
      summaryOf = () => ''
      reminder = ''
      return [taken.summary, taken.reminder].filter(Boolean).join('\n\n')
    },
    /** Puts a line about this turn before the next prompt. Another member may have signed in since. */
    remind(line: string) {
      if (taken.part === present().part) reminder = line
    },
    /** For a prompt that failed before any output. Another member may have signed in since. */
    giveBack() {
      const { part, summary } = taken
      if (part !== present().part) return
      reminder ||= taken.reminder
      if (!summaryOf(ownItems())) summaryOf = () => summary
    },
  }
}

export type TaskConversation = ReturnType<typeof createTaskConversation>
