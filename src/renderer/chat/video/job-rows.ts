/*
 * Keeps a row on the page for each video job that reports progress. The first report with an id
 * creates the row, later ones update it through the map, and a report that is no longer running
 * removes the stop button and starts a timer that takes the row away.
 */
import './job-rows.css'
import type { VideoJobSnapshot } from '../../../shared/video.js'
import { byId, el } from '../../shared/elements.js'
import type { ChatPage } from '../chat-page.js'

const ENDED_MS = 5_000
const FAILED_MS = 15_000

function stateText({ status, stage, percent, etaSeconds, elapsedSeconds, error = '' }: VideoJobSnapshot) {
  if (status === 'running') return `${stage} ${percent}%${etaSeconds === null ? '' : ` · 약 ${etaSeconds}초 남음`}`
  return { done: `완료 (${elapsedSeconds}초)`, failed: `실패: ${error}`, cancelled: '멈췄어요' }[status]
}

/** Shows the progress of this computer's video jobs above the conversation, one row per job. */
export function addVideoJobRows({ agent }: ChatPage) {
  const list = el('div', 'video-jobs')
  const rows = new Map<string, ReturnType<typeof addRow>>()
  byId('notices').after(list)

  function addRow({ id, label }: VideoJobSnapshot) {
    const row = el('div', 'video-job')
    const text = el('span')
    const stop = el('button', 'button ghost', '멈추기')
    const bar = el('progress')
    bar.max = 100
    bar.ariaLabel = label
    stop.addEventListener('click', () => {
      // Stays disabled once the request is accepted, as the final report removes the button. A
      // rejected request enables it again for another try.
      stop.disabled = true
      agent.cancelVideoJob(id).catch(() => {
        stop.disabled = false
      })
    })
    row.append(text, stop, bar)
    list.append(row)
    return { row, text, stop, bar }
  }

  agent.onVideoProgress((job) => {
    if (!job?.id) return
    const shown = rows.get(job.id) ?? addRow(job)
    rows.set(job.id, shown)
    const { row, text, stop, bar } = shown
    // A screen reader announces the outcome, not every step.
    if (job.status !== 'running') text.role = 'status'
    text.textContent = `${job.label} — ${stateText(job)}`
    // A finished job fills the bar whatever percentage came with its last report.
    bar.value = job.status === 'done' ? 100 : job.percent
    row.classList.toggle('failed', job.status === 'failed')
    if (job.status === 'running') return
    stop.remove()
    const remove = () => {
      row.remove()
      rows.delete(job.id)
    }
    // A failure stays for 15 seconds instead of 5, which leaves time to read its error.
    setTimeout(remove, job.status === 'failed' ? FAILED_MS : ENDED_MS)
  })
}
