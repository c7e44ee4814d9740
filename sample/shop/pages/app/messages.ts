/*
 * Shows customer inquiries as a list of threads, beside the open conversation with its order and a
 * reply form. showMessages loads the list and, when the place has a numeric id, that thread as
 * well. Sending a reply writes it and then navigates to the thread's own path, rather than adding
 * the message to the conversation by hand.
 */
import type { Thread, ThreadSummary } from '../../data/records.js'
import { el, icon } from './element.js'
import { ago, day, time, won } from './format.js'
import { empty, field, heading, notify, pill, submit } from './parts.js'
import { read, write } from './requests.js'
import { guardLeaving, type Place, type View } from './router.js'

/**
 * The status open means that a reply is still due. The same test picks the pill in conversation
 * and the count in the page heading.
 */
function threadLink({ id, customer, subject, status, lastText, lastAt }: ThreadSummary, isOpen: boolean) {
  return el(
    'a',
    { href: `/crm/messages/${id}`, class: status === 'open' ? 'waiting' : '', 'aria-current': isOpen && 'true' },
    el('b', {}, customer),
    el('time', { datetime: lastAt }, ago(lastAt)),
    el('span', {}, subject),
    el('small', {}, lastText),
  )
}

function conversation(thread: Thread, { go }: Place) {
  const { id, customer, subject, channel, status, order, messages } = thread
  // The name text is also the key under which showProblems looks for the server's message about
  // this field.
  const text = el('textarea', { name: 'text', rows: 4, maxlength: 1000 })
  const form = el(
    'form',
    { class: 'form reply', novalidate: true },
    field(`${customer} 님에게 답장`, text),
    el('p', { class: 'form-problem', role: 'alert' }),
    el(
      'div',
      { class: 'form-end' },
      el('button', { class: 'button primary', 'data-agent-gate': 'send' }, '답장 보내기'),
    ),
  )
  form.addEventListener('submit', (event) => {
    // Without this the browser would send the form itself and load another page.
    event.preventDefault()
    void submit(form, async () => {
      await write(`/api/crm/messages/${id}/replies`, { text: text.value })
      // The sent text is still in the box, so the check set below would go on reporting it as
      // unsaved. It has to be replaced before go leaves the page.
      guardLeaving(() => false)
      notify('답장을 보냈어요.')
      go(`/crm/messages/${id}`)
    })
  })
  // Spaces and line breaks alone do not count as a reply worth keeping.
  guardLeaving(() => text.value.trim() !== '')

  return el(
    'section',
    { class: 'conversation', 'aria-label': subject },
    el('a', { class: 'back', href: '/crm/messages' }, icon('back'), '모든 메시지'),
    el(
      'header',
      {},
      el('h2', {}, subject),
      status === 'open' ? pill('답장 기다림', 'warn') : pill('답장함', 'ok'),
      el('p', {}, `${customer} · ${channel}`),
    ),
    order &&
      el('p', { class: 'order' }, el('b', {}, `${day(order.day)} 주문`), order.items, el('span', {}, won(order.total))),
    el(
      'ol',
      {},
      ...messages.map(({ from, author, text, at }) =>
        el('li', { class: from }, el('p', {}, text), el('small', {}, `${author} · ${time(at)}`)),
      ),
    ),
    form,
  )
}

export const showMessages: View = async (place) => {
  const { id, signal } = place
  // Both requests run at once, and if either fails the whole view fails. An id of NaN means that
  // no thread is chosen, so null takes its place.
  const [{ items }, thread] = await Promise.all([
    read<{ items: ThreadSummary[] }>('/api/crm/messages', signal),
    Number.isNaN(id) ? null : read<Thread>(`/api/crm/messages/${id}`, signal),
  ])
  const waiting = items.filter(({ status }) => status === 'open').length
  return {
    title: thread ? `${thread.customer} 님의 문의` : '메시지',
    content: [
      heading('메시지', waiting > 0 ? `${waiting}명이 답장을 기다려요.` : '모든 문의에 답했어요.'),
      el(
        'div',
        { class: thread ? 'mail open' : 'mail' },
        el(
          'nav',
          { id: 'threads', 'aria-label': '문의 목록' },
          ...items.map((item) => threadLink(item, item.id === id)),
        ),
        thread ? conversation(thread, place) : empty('문의를 골라 주세요', '왼쪽에서 고르면 대화와 주문이 보여요.'),
      ),
    ],
  }
}
