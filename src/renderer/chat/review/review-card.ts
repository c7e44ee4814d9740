/*
 * Builds a review's card from the state of its item and patches it into the node on screen.
 * `cardOf` chooses the form by status and returns a class name with the child nodes, which
 * `renderReview` applies. Whether the evidence is open and whether a fix is under way are kept
 * beside the item, in two weak collections. Changing them draws nothing, so the caller must have
 * the card drawn again. The buttons carry only the name of their action and have no listeners
 * here.
 */
import type { ReviewClaim } from '../../../shared/reviews.js'
import {
  isProblem,
  REVIEW_VERDICT_LABELS,
  reviewFailText,
  reviewHeadline,
  reviewSortedClaims,
} from '../../../shared/transcript/review-words.js'
import type { ReviewItem } from '../../../shared/transcript.js'
import { el } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import { vendorLabel } from '../../shared/vendor-label.js'
import { patchNodes } from '../patch-nodes.js'

export type ReviewAction = 'fix' | 'toggle' | 'dismiss'

const VERDICT_PILLS = { done: 'pill ok', not_done: 'pill danger', different: 'pill warn', unverified: 'pill' }

/** The cards whose evidence the reader has opened or closed. Never stored. */
const reviewOpen = new WeakMap<ReviewItem, boolean>()
/**
 * Until the reader chooses, the evidence is open if some claim is a problem. `??` lets a stored
 * `false` win, so a card that was closed stays closed.
 */
const isOpen = (item: ReviewItem) => reviewOpen.get(item) ?? reviewSortedClaims(item.result).some(isProblem)
/**
 * Stores the opposite of what is shown, the default included: a card that is open by default gets
 * `false` at the first toggle.
 */
export const toggleEvidence = (item: ReviewItem) => void reviewOpen.set(item, !isOpen(item))

/** The cards whose faults the agent is fixing, or will fix after the running turn. */
const fixing = new WeakSet<ReviewItem>()
export const isFixing = (item: ReviewItem) => fixing.has(item)
export const setFixing = (item: ReviewItem, isOn: boolean) => void (isOn ? fixing.add(item) : fixing.delete(item))

function actionButton(action: ReviewAction, text: string) {
  const button = el('button', action === 'fix' ? 'button primary' : 'button ghost', text)
  button.dataset.reviewAction = action
  return button
}

function fixButton(item: ReviewItem) {
  const button = actionButton('fix', '고쳐줘')
  // Keeps the same fix from being requested twice while it waits or runs.
  button.disabled = isFixing(item)
  return button
}

/** The reviewer is named, since it may be another company than the agent's. */
function head({ vendor }: ReviewItem, mark: Node, line: HTMLElement, ...buttons: HTMLElement[]) {
  const row = el('div', 'rhead')
  const actions = el('div', 'racts')
  // The vendor can arrive in an event after the start, so a running card may have no name yet.
  if (vendor) actions.append(el('span', 'rvendor', `${vendorLabel(vendor)} 검수`))
  actions.append(...buttons)
  row.append(mark, line, actions)
  return row
}

function claimList(claims: readonly ReviewClaim[]) {
  const list = el('div', 'rclaims')
  for (const { claim, verdict, evidence } of claims) {
    const row = el('div', 'rclaim')
    row.append(el('span', VERDICT_PILLS[verdict], REVIEW_VERDICT_LABELS[verdict]), el('span', 'rclaim-text', claim))
    // A claim that is done needs no proof on the card, even if it has some.
    if (verdict !== 'done' && evidence) row.append(el('span', 'revidence', evidence))
    list.append(row)
  }
  if (claims.some(({ verdict }) => verdict === 'unverified')) {
    list.append(el('span', 'revidence', '"확인 못 함"은 실패가 아니라 근거를 찾지 못했다는 뜻이에요.'))
  }
  return list
}

/**
 * The class name comes first and the children follow, so that `renderReview` can take them apart
 * by destructuring.
 */
type Card = [className: string, ...content: Node[]]
const oneLine = (mark: Node, text: string): Card => ['review-done', mark, el('span', null, text)]

function verdictCard(item: ReviewItem): Card {
  const claims = reviewSortedClaims(item.result)
  const hasProblem = claims.some(isProblem)
  // Claims that couldn't be confirmed must never look like a pass.
  const isConfirmed = claims.length > 0 && claims.every(({ verdict }) => verdict === 'done')
  // A problem outweighs the rest. `every` is true for an empty list, so the length test above
  // gives a review without claims the circle and not the check.
  const mark = icon(hasProblem ? 'close' : isConfirmed ? 'check' : 'circle')
  mark.classList.toggle('confirmed', isConfirmed)
  const headline = reviewHeadline(item.result)
  // Once dismissed, the card keeps its mark and headline but loses its buttons and evidence.
  if (item.dismissed) return oneLine(mark, headline)

  const toggle = actionButton('toggle', isOpen(item) ? '근거 접기' : '근거 보기')
  toggle.ariaExpanded = String(isOpen(item))
  const buttons = [
    ...(hasProblem ? [fixButton(item)] : []),
    ...(claims.length > 0 ? [toggle] : []),
    actionButton('dismiss', '무시'),
  ]
  const top = head(item, mark, el('span', 'rheadline', headline), ...buttons)
  return [hasProblem ? 'review warn' : 'review', top, ...(isOpen(item) ? [claimList(claims)] : [])]
}

function cardOf(item: ReviewItem): Card {
  if (item.status === 'running')
    return ['review', head(item, el('span', 'spinner'), el('span', 'rheadline', '검수 중…'))]
  if (item.status === 'cancelled') return oneLine(icon('close'), '검수 취소됨')
  // Every status that isn't handled above or below is drawn as a verdict, so a new one needs its
  // own case before this line.
  if (item.status !== 'failed') return verdictCard(item)
  const line = `검수하지 못했어요: ${reviewFailText(item)}`
  if (item.dismissed) return oneLine(icon('close'), line)
  return [
    'review warn',
    head(item, icon('close'), el('span', 'rheadline rfail', line), actionButton('dismiss', '무시')),
  ]
}

/** Draws a review's current state. The button that was pressed keeps the focus. */
export function renderReview(node: HTMLElement, item: ReviewItem) {
  const [className, ...content] = cardOf(item)
  const fragment = new DocumentFragment()
  fragment.append(...content)
  node.className = className
  node.role = 'group'
  node.ariaLabel = '검수'
  // Both lists are copied, because `childNodes` is live and patching moves nodes out of the
  // fragment.
  patchNodes(node, [...node.childNodes], [...fragment.childNodes])
}
