import type { BrowserContext } from '../browser.js'
import { fieldsOf, isRecord, listOf } from '../read-value.js'
import type { ReviewResult } from '../reviews.js'
import type { AskRequest, PlanEntry, SessionUpdate } from '../sessions.js'
import type {
  AgentItem,
  AskItem,
  AttachedFile,
  NoteItem,
  PlanItem,
  ReviewItem,
  ThoughtItem,
  ToolsItem,
  TranscriptItem,
  TranscriptToolCall,
  UserItem,
} from '../transcript.js'
import { WAITING } from '../transcript.js'
import { browserReference } from './browser-reference.js'
import { isParagraphOver } from './paragraph-end.js'
import { artifactPathsOf, mergeKeys, mergePaths, registeredKeys } from './result-facts.js'
import { splitSystemNotice } from './system-notice.js'
import { browserToolOf, humanizeToolTitle, toolNameOf } from './tool-titles.js'
import { isOpenCall } from './turn-activity.js'
import { createVideoJobs } from './video-jobs.js'

/** An item, or the copy of one that was just removed. */
export type TouchedItem = TranscriptItem & { removed?: true }

/** The possible fields of an update; ACP agents send further kinds and omit fields. */
interface UpdateFields {
  sessionUpdate?: string
  type?: string
  content?: unknown
  original?: string
  startsMessage?: boolean
  toolCallId?: string
  title?: string | null
  name?: string | null
  kind?: string | null
  status?: string | null
  rawInput?: unknown
  rawOutput?: unknown
  entries?: unknown
  plan?: { entries?: unknown } | null
}

export interface ReviewEnd {
  status: string
  result?: ReviewResult | null
  reason?: string | null
  message?: string | null
}

function blockText(content: unknown): string {
  const block = fieldsOf(content)
  return block.type === 'text' && typeof block.text === 'string' ? block.text : ''
}

/** Stored lists come from files that older versions or other programs have written. */
function readSeed(seed: unknown): TranscriptItem[] {
  const items = Array.isArray(seed) ? (seed as TranscriptItem[]).filter(isRecord) : []
  for (const item of items) {
    if (item.kind === 'agent' && typeof item.markdown !== 'string') item.markdown = ''
    if (item.kind === 'tools') item.calls = Array.isArray(item.calls) ? item.calls.filter(isRecord) : []
    // No session waits for these answers any more.
    if (item.kind === 'ask' && item.status === 'pending') item.status = 'cancelled'
    if (item.kind === 'review' && item.status === 'running') item.status = 'cancelled'
  }
  return items
}

/** Folds one conversation's updates and messages into the list of items that is drawn and stored. */
export function createTranscript(seed?: unknown, now: () => number = Date.now) {
  const items = readSeed(seed)
  const calls = new Map<string, { call: TranscriptToolCall; group: ToolsItem }>()
  const videoJobs = createVideoJobs()
  /** Messages that wait for the end of the running turn. The agent's output until then is inserted above them. */
  const waiting = new Set<unknown>()
  /**
   * The answer that was being written when the user sent a message into the turn: the rest of its last paragraph is still
   * appended to it.
   */
  let interrupted: AgentItem | null = null
  let counter = 0
  let notice = ''

  for (const item of items) {
    const number = Number(String(item.id).replace(/^i/, ''))
    if (Number.isFinite(number)) counter = Math.max(counter, number)
    if (item.kind === 'user' && item.tag === WAITING) waiting.add(item)
    if (item.kind !== 'tools') continue
    for (const call of item.calls) {
      calls.set(call.id, { call, group: item })
      videoJobs.restore(call)
    }
  }

  const nextId = () => `i${++counter}`
  const byKind = <Kind extends TranscriptItem['kind']>(kind: Kind) =>
    items.find((item): item is Extract<TranscriptItem, { kind: Kind }> => item.kind === kind)

  const turnEnd = () => {
    let end = items.length
    while (waiting.has(items[end - 1])) end -= 1
    return end
  }
  const lastOfTurn = () => items[turnEnd() - 1]

  /** Adds an item of the running turn. */
  function push<Item extends TranscriptItem>(item: Item): Item {
    interrupted = null
    items.splice(turnEnd(), 0, item)
    return item
  }

  function addAnswerText(text: string): AgentItem | null {
    const last = interrupted && !isParagraphOver(interrupted.markdown, text) ? interrupted : lastOfTurn()
    if (last?.kind === 'agent') {
      last.markdown += text
      return last
    }
    const split = splitSystemNotice(text)
    if (split.notice) notice = split.notice
    return split.body ? push({ id: nextId(), kind: 'agent', markdown: split.body }) : null
  }

  function addThoughtText(text: string): ThoughtItem {
    const last = lastOfTurn()
    if (last?.kind !== 'thought') return push({ id: nextId(), kind: 'thought', text })
    last.text += text
    return last
  }

  function startCall(update: UpdateFields): ToolsItem {
    const last = items.findLast((item) => item.kind !== 'thought' && !waiting.has(item))
    const group: ToolsItem =
      last?.kind === 'tools' ? last : push({ id: nextId(), kind: 'tools', calls: [], startedAt: now(), endedAt: null })
    const { title, name, rawInput } = update
    const browserTool = browserToolOf(title, name)
    const call: TranscriptToolCall = {
      id: update.toolCallId || `c${++counter}`,
      title: humanizeToolTitle(title, name, rawInput),
      toolName: toolNameOf(title, name, rawInput),
      toolKind: update.kind || 'other',
      status: update.status || 'pending',
      rawInput: rawInput ?? null,
      artifactPaths: mergePaths([], artifactPathsOf(update)),
      assetKeys: mergeKeys([], registeredKeys(update, humanizeToolTitle(title, name))),
      startedAt: now(),
      endedAt: null,
      ...(browserTool && { browserTool }),
    }
    group.calls.push(call)
    calls.set(call.id, { call, group })
    videoJobs.record(call, update)
    return group
  }

  function updateCall(update: UpdateFields): ToolsItem {
    const known = calls.get(update.toolCallId ?? '')
    if (!known) return startCall(update)
    const { call, group } = known
    const { title, name, rawInput, status } = update
    const browserTool = browserToolOf(title, name)
    if (browserTool) call.browserTool = browserTool
    // The input of a work browser call, which shows what it does, may arrive after its start.
    if (title || name || (call.browserTool && rawInput)) {
      call.title = humanizeToolTitle(title || call.title, name || call.browserTool, rawInput ?? call.rawInput)
    }
    call.toolName = toolNameOf(title, name, rawInput ?? call.rawInput) || call.toolName
    call.toolKind = update.kind || call.toolKind
    call.status = status || call.status
    call.rawInput = rawInput ?? call.rawInput
    call.assetKeys = mergeKeys(call.assetKeys, registeredKeys(update, call.title))
    call.artifactPaths = mergePaths(call.artifactPaths, artifactPathsOf(update))
    videoJobs.record(call, update)
    if (status === 'completed' || status === 'failed') call.endedAt = group.endedAt = now()
    return group
  }

  function setPlan(update: UpdateFields): PlanItem | null {
    const entries = Array.isArray(update.entries) ? update.entries : update.plan?.entries
    if (!Array.isArray(entries)) return null
    const plan = byKind('plan') ?? push({ id: nextId(), kind: 'plan', entries: [] })
    plan.entries = (entries as unknown[]).filter(isRecord).map((entry) => {
      const { content = '', status = 'pending', priority = 'medium' } = entry as Partial<PlanEntry>
      return { content, status, priority }
    })
    return plan
  }

  function removePlan(): TouchedItem | null {
    const plan = byKind('plan')
    if (!plan) return null
    items.splice(items.indexOf(plan), 1)
    return { ...plan, removed: true }
  }

  function replaceAnswer({ content, original }: UpdateFields): AgentItem | null {
    const text = blockText(content)
    // The turn's review begins at once, and its card stands right below the answer.
    const last = interrupted ?? items.findLast((item) => item.kind !== 'review' && !waiting.has(item))
    if (!text || last?.kind !== 'agent' || last.markdown !== original) return null
    last.markdown = text
    return last
  }

  /** Removes the end of the answer, or the whole answer when nothing else is left of it. */
  function takeBack(text: string): TouchedItem | null {
    const last = interrupted?.markdown.endsWith(text) ? interrupted : lastOfTurn()
    if (last?.kind !== 'agent') return null
    const rest = text.endsWith(last.markdown) ? '' : last.markdown
    last.markdown = rest.endsWith(text) ? rest.slice(0, -text.length) : rest
    if (last.markdown) return last
    items.splice(items.indexOf(last), 1)
    return { ...last, removed: true }
  }

  function apply(envelope: SessionUpdate | SessionUpdate['update'] | null | undefined): TouchedItem | null {
    if (!isRecord(envelope)) return null
    const update = (('update' in envelope && envelope.update) || envelope) as UpdateFields
    const text = blockText(update.content)
    switch (update.sessionUpdate ?? update.type) {
      case 'agent_message_chunk':
        if (update.startsMessage) interrupted = null
        return text ? addAnswerText(text) : null
      case 'agent_message_retract':
        return text ? takeBack(text) : null
      case 'agent_thought_chunk':
        return text ? addThoughtText(text) : null
      case 'agent_message_replace':
        return replaceAnswer(update)
      case 'tool_call':
        return startCall(update)
      case 'tool_call_update':
        return updateCall(update)
      case 'plan':
      case 'plan_update':
        return setPlan(update)
      case 'plan_removed':
        return removePlan()
      default:
        return null
    }
  }

  const findAsk = (askId: unknown) => items.find((item): item is AskItem => item.kind === 'ask' && item.askId === askId)
  const findReview = (id: unknown) =>
    items.find((item): item is ReviewItem => item.kind === 'review' && item.reviewId === id)

  return {
    items: items as readonly TranscriptItem[],
    /** The conversation's id; its page sets it once. */
    conversationId: null as string | null,

    /** Applies one update and returns the item that it changed. */
    apply,

    addUser(
      text: string,
      tag?: string | null,
      files?: readonly AttachedFile[] | null,
      context?: BrowserContext | null,
    ): UserItem {
      const browser = browserReference(context)
      const item: UserItem = {
        id: nextId(),
        kind: 'user',
        text,
        ...(tag && { tag }),
        ...(files?.length && {
          files: files.map(({ name, source, screen }) => ({ name, source, ...(screen && { screen }) })),
        }),
        ...(browser && { browser }),
      }
      if (tag === WAITING) {
        waiting.add(item)
        items.push(item)
      } else if (tag) {
        const last = interrupted ?? lastOfTurn()
        push(item)
        interrupted = last?.kind === 'agent' ? last : null
      } else {
        interrupted = null
        items.push(item)
      }
      return item
    },

    addAsk(askId: string, request: AskRequest): AskItem {
      // A reloaded page receives a waiting question again.
      const known = findAsk(String(askId))
      if (known) return Object.assign(known, { status: 'pending', answerText: null })
      return push({ id: nextId(), kind: 'ask', askId: String(askId), request, status: 'pending', answerText: null })
    },

    /** Closes a waiting card. Later calls for the same card change nothing. */
    settleAsk(askId: string, status: AskItem['status'], answerText: string | null = null): AskItem | null {
      const ask = findAsk(askId)
      return ask?.status === 'pending' ? Object.assign(ask, { status, answerText }) : null
    },

    pendingAsk: (): AskItem | null =>
      items.find((item): item is AskItem => item.kind === 'ask' && item.status === 'pending') ?? null,

    /** Links the recorded turn to its last answer, or to its last tools if it has none. */
    markTurn(turnId: string): TranscriptItem | null {
      if (typeof turnId !== 'string' || !turnId) return null
      // A tagged message belongs to a running turn and doesn't begin one.
      const turn = items.slice(items.findLastIndex((item) => item.kind === 'user' && !item.tag) + 1)
      const item = turn.findLast(({ kind }) => kind === 'agent') ?? turn.findLast(({ kind }) => kind === 'tools')
      return item ? Object.assign(item, { turnId }) : null
    },

    /** Adds the card of a running review below the turn that it reviews. */
    addReview({ reviewId, turnIds }: { reviewId: string; turnIds?: unknown }): ReviewItem | null {
      if (typeof reviewId !== 'string' || !reviewId) return null
      const known = findReview(reviewId)
      if (known) return known
      const reviewed = listOf(turnIds).filter((id): id is string => typeof id === 'string' && id !== '')
      const last = reviewed.at(-1)
      const turn = last ? items.findLastIndex((item) => 'turnId' in item && item.turnId === last) : -1
      const review: ReviewItem = {
        id: nextId(),
        kind: 'review',
        reviewId,
        turnIds: reviewed,
        status: 'running',
        result: null,
        reason: null,
        dismissed: false,
      }
      items.splice(turn < 0 ? items.length : turn + 1, 0, review)
      return review
    },

    /** Ends a running review, once: a late result never replaces the card's. */
    settleReview(reviewId: string, { status, result, reason, message }: ReviewEnd): ReviewItem | null {
      const review = findReview(reviewId)
      if (review?.status !== 'running' || !['done', 'failed', 'cancelled'].includes(status)) return null
      return Object.assign(review, {
        status,
        result: result ?? null,
        reason: reason ?? null,
        ...(message && { message }),
      })
    },

    hasRunningReview: (): boolean => items.some((item) => item.kind === 'review' && item.status === 'running'),

    /** Closes the calls that a stopped or lost agent will never end. Returns the changed groups. */
    closeOpenCalls(): ToolsItem[] {
      return items.filter((item): item is ToolsItem => {
        const open = item.kind === 'tools' ? item.calls.filter(isOpenCall) : []
        if (item.kind !== 'tools' || open.length === 0) return false
        item.endedAt = now()
        for (const call of open) Object.assign(call, { status: 'cancelled', endedAt: item.endedAt })
        return true
      })
    },

    /** Marks the message whose turn begins. Returns it, unless the turn has none. */
    openTurn(): UserItem | null {
      const request = items.findLast((item): item is UserItem => item.kind === 'user' && !item.tag)
      return request ? Object.assign(request, { running: true }) : null
    },

    closeTurn(): UserItem | null {
      const request = items.findLast((item): item is UserItem => item.kind === 'user' && item.running === true)
      if (request) delete request.running
      return request ?? null
    },

    /** Adds a line of the app's own at the end of the last turn. */
    addNote: (text: string): NoteItem => push({ id: nextId(), kind: 'note', text }),

    /** A message of the running turn waits for its end: it moves to the waiting ones, before `next`. */
    wait(item: UserItem, next?: UserItem) {
      items.splice(items.indexOf(item), 1)
      waiting.add(item)
      items.splice(next ? items.indexOf(next) : items.length, 0, item)
    },

    /** A queued message's own turn begins: it moves below the last answer, above the messages that still wait. */
    moveToEnd<Item extends TranscriptItem>(item: Item): Item {
      waiting.delete(item)
      const index = items.indexOf(item)
      return index < 0 ? item : push(items.splice(index, 1)[0] as Item)
    },

    /** A copy that later changes do not affect. */
    snapshot: () => JSON.parse(JSON.stringify(items)) as TranscriptItem[],

    /** Returns, once, the notice that the agent's program put before the answer. */
    takeNotice(): string {
      const taken = notice
      notice = ''
      return taken
    },

    videoJobs: videoJobs.states,
    takeVideoJobChanges: videoJobs.takeChanges,
  }
}

export type Transcript = ReturnType<typeof createTranscript>
