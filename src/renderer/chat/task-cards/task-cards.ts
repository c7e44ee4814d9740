/*
 * Keeps the suggestions in the empty chat in step with the loaded cards, the shop, the Figma state
 * and the chosen category. Loads and events end in `renderTaskCards`, which rebuilds tabs and rows
 * only if the cards or the category have changed. An observer then reports each card that comes
 * into view, once until a conversation is restored. A load sets `set` and `shop` together; a shop
 * change replaces `shop` first and keeps the old cards, without their reasons, until new ones
 * arrive.
 */
import './task-cards.css'
import { changeDetector } from '../../../shared/change-detector.js'
import { onDemand } from '../../../shared/on-demand.js'
import {
  type CardShop,
  cardEvent,
  countLabel,
  fillPrompt,
  sortCards,
  type TaskCardSet,
} from '../../../shared/task-cards.js'
import { selectByArrows } from '../../shared/arrow-keys.js'
import { byId, el } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import type { ChatPage } from '../chat-page.js'
import type { FigmaCard } from '../connect-card/figma-card.js'
import { figmaLogo, figmaTaskCard, type ShownCard } from './figma-task-card.js'

const ALL = '추천'
/** A character for which no font has a glyph. */
const NO_GLYPH = '\u{10fffd}'

const measure = onDemand(() => new OffscreenCanvas(1, 1).getContext('2d')!)

/** Uses an icon where the system has no emoji font, or one that is older than the emoji. */
function emojiMark(emoji: string) {
  const widthOf = (text: string) => measure().measureText(text).width
  // An emoji that is exactly as wide as the character without a glyph is taken as one the system
  // can't draw. An empty one gets the icon, too.
  return emoji && widthOf(emoji) !== widthOf(NO_GLYPH) ? emoji : icon('checklist')
}

/** Suggests work in the empty chat. A card fills the message box and never sends. */
export function addTaskCards({ agent, getState, onState, conversation, composer }: ChatPage, figma: FigmaCard) {
  const section = byId('taskCards')
  const tabs = byId('taskCategories')
  const list = byId('taskList')
  let set: TaskCardSet | null = null
  let shop: CardShop = { shop: null, shopName: null }
  let category = ALL
  // The number of the latest load; answers to earlier ones are dropped.
  let lastLoad = 0
  /** Null until the task has reported it. */
  let isViewVisible: boolean | null = null
  const isChanged = changeDetector()
  /** Cards that were reported as shown. */
  const shown = new Set<string>()

  const isEmpty = () => !byId('empty').hidden
  const isReady = () => getState()?.agent.status === 'ready'
  // While `isViewVisible` is null, nothing counts as seen.
  const canBeSeen = () => isViewVisible && !document.hidden && isEmpty()
  const about = (cardId: string) => ({ cardId, version: set ? set.version : null, shop: shop.shop })

  const watcher = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        const { cardId } = (target as HTMLElement).dataset
        // Entries arrive later than the change they describe, so the row may be gone or the chat
        // hidden by now. Local cards have no `cardId` and are skipped here.
        if (!isIntersecting || !target.isConnected || !cardId || shown.has(cardId) || !canBeSeen()) continue
        shown.add(cardId)
        agent.queueTaskCardEvent(cardEvent('shown', about(cardId)))
      }
    },
    { root: byId('log'), threshold: 0.01 },
  )

  // Observing a row again makes the observer report its present state. Without that, rows that
  // were in place before the view became visible would never be reported.
  function watchRows() {
    watcher.disconnect()
    if (canBeSeen()) for (const row of list.children) watcher.observe(row)
  }

  function choose(card: ShownCard) {
    if (card.connect) return figma.openFigmaLogin()
    const prompt = fillPrompt(card.promptTemplate, shop.shopName)
    composer.prefill(prompt)
    // A local card clears the link, so that its prompt isn't taken for the card chosen before it.
    composer.setCardDraft(card.local ? null : { ...about(card.id), prompt })
    if (!card.local) agent.queueTaskCardEvent(cardEvent('clicked', about(card.id)))
  }

  function cardRow(card: ShownCard, index: number) {
    const row = el('li', 'task-card')
    if (!card.local) row.dataset.cardId = card.id
    const mark = el('span', 'emoji')
    mark.ariaHidden = 'true'
    mark.append(card.icon ? figmaLogo() : emojiMark(card.emoji))
    const title = el('p', 'title', card.title)
    title.id = `taskTitle${index}`
    const lines = Object.entries({ reason: card.reason, detail: card.detail, count: countLabel(card) })
    const copy = el('div', 'copy')
    copy.append(title, ...lines.flatMap(([kind, text]) => (text ? el('p', kind, text) : [])))
    const button = el('button', 'button', card.connect ? '연결하기' : '부탁하기')
    // The buttons share their text from row to row; the title tells a screen reader which task is
    // meant.
    button.setAttribute('aria-describedby', title.id)
    // Finds the button again after a redraw has replaced it. The prefix keeps a card from being
    // mistaken for a tab.
    button.dataset.key = `card ${card.id}`
    button.disabled = !isReady()
    button.addEventListener('click', () => choose(card))
    row.append(mark, copy, button)
    return row
  }

  function tab(name: string) {
    const button = el('button', null, name)
    button.ariaPressed = String(name === category)
    // Only the chosen tab can be reached with Tab; the arrow keys lead to the others.
    button.tabIndex = name === category ? 0 : -1
    button.dataset.key = `tab ${name}`
    button.addEventListener('click', () => {
      category = name
      renderTaskCards()
    })
    return button
  }

  function renderTaskCards() {
    const own = figmaTaskCard(figma.getFigmaState())
    // In a chat that isn't empty there are no cards at all, not even the Figma one, which hides
    // the section.
    const cards: ShownCard[] = isEmpty() ? [...(own ? [own] : []), ...sortCards(set?.cards ?? [])] : []
    const categories = new Set([ALL, ...cards.map((card) => card.category).filter(Boolean)])
    // The chosen category may have disappeared with its last card.
    if (!categories.has(category)) category = ALL
    // Drawn anew, a button would lose the click that has begun on it.
    if (!isChanged(cards, category)) return watchRows()
    const buttons = () => [...section.querySelectorAll('button')]
    // Must be read before the buttons are replaced, since a removed button loses the focus.
    const focused = buttons().find((button) => button === document.activeElement)?.dataset.key
    section.hidden = cards.length === 0
    tabs.replaceChildren(...(section.hidden ? [] : [...categories].map(tab)))
    list.replaceChildren(...cards.filter((card) => category === ALL || card.category === category).map(cardRow))
    buttons()
      .find(({ dataset }) => dataset.key === focused)
      ?.focus({ preventScroll: true })
    watchRows()
  }

  async function loadTaskCards() {
    if (conversation.transcript.items.length > 0) return
    // If loads 1 and 2 overlap and 1 answers last, it finds `lastLoad` at 2 and changes nothing.
    const load = ++lastLoad
    const loaded = await agent.getTaskCards().catch(() => null)
    // After a failure the cards on screen stay.
    if (load !== lastLoad || !Array.isArray(loaded?.cards)) return
    set = loaded
    shop = { shop: loaded.shop ?? null, shopName: loaded.shopName ?? null }
    renderTaskCards()
  }

  // The first report turns null into true and loads nothing, as the setup already does. Only a
  // return from `false` loads again.
  function setViewVisible(visible: boolean) {
    // An empty chat can stay open for days, and the reasons are those of one.
    if (visible && isViewVisible === false) void loadTaskCards()
    isViewVisible = visible
    watchRows()
  }

  selectByArrows(tabs, () => [...tabs.querySelectorAll('button')])
  agent.onTaskCardShopChanged((next) => {
    shop = next
    // The text in the message box stays, but no longer counts as coming from a card.
    composer.setCardDraft(null)
    // The reasons applied to the other shop.
    set &&= { ...set, cards: set.cards.map((card) => ({ ...card, reason: null })) }
    renderTaskCards()
    void loadTaskCards()
  })
  conversation.onRestore(() => {
    // After a restore, the same card may be reported as shown once more.
    shown.clear()
    composer.setCardDraft(null)
    void loadTaskCards()
  })
  conversation.onEmptyChange(renderTaskCards)
  figma.onFigmaState(renderTaskCards)
  // Readiness is no part of what `isChanged` compares, so the buttons are updated in place.
  onState(() => {
    for (const button of list.querySelectorAll('button')) button.disabled = !isReady()
  })
  document.addEventListener('visibilitychange', watchRows)
  window.addEventListener('online', loadTaskCards)
  agent.onTaskCardVisibilityChanged(setViewVisible)
  // An event may overtake this answer. `??` keeps the value it has set, and uses the answer only
  // while there is none.
  agent.getTaskCardVisibility().then(
    (visible) => setViewVisible(isViewVisible ?? visible),
    () => {},
  )
  void loadTaskCards()
}
