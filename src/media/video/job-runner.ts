/*
 * Starts long pieces of work in the background and keeps a record of each by id, from which
 * snapshots are made on demand. Work reports its progress through a callback, which changes the
 * record and passes a snapshot to the listener at most every half second, while the start and the
 * end are passed on regardless. Cancelling only raises the abort signal, and the final state is
 * set when the work itself settles.
 */
import { randomBytes } from 'node:crypto'
import { messageOf } from '../../shared/message-of.js'
import type { VideoJobSnapshot } from '../../shared/video.js'

export const MAX_WAIT_MS = 30_000
const UPDATE_INTERVAL_MS = 500

export type Report = (progress: { stage?: string; percent?: number }) => void
type Work = (report: Report, signal: AbortSignal) => Promise<unknown>

interface Job {
  snapshot(): VideoJobSnapshot
  abort(): void
  /** Resolves once the job's state is final. */
  ended: Promise<void>
}

interface Options {
  onUpdate?(snapshot: VideoJobSnapshot): void
  now?(): number
}

/** Runs the long video jobs of one task: reports their progress, waits for them and cancels them. */
export function createJobRunner({ onUpdate = () => {}, now = Date.now }: Options = {}) {
  // Ended jobs stay here, so their results can still be read and listed.
  const jobs = new Map<string, Job>()

  function jobOf(id: string) {
    const job = jobs.get(id)
    if (!job) throw new Error(`없는 작업이에요: ${id}`)
    return job
  }

  function start(label: string, work: Work, meta: Pick<VideoJobSnapshot, 'projectId'> = {}) {
    const id = randomBytes(4).toString('hex')
    const controller = new AbortController()
    const startedAt = now()
    let status: VideoJobSnapshot['status'] = 'running'
    let stage = '시작'
    let percent = 0
    let outcome: Pick<VideoJobSnapshot, 'result' | 'error'> = {}
    let finishedAt: number | undefined
    let lastEmit = 0

    function snapshot(): VideoJobSnapshot {
      const elapsed = ((finishedAt ?? now()) - startedAt) / 1000
      // Assumes steady progress: 20 percent after 10 seconds leaves 10 * 80 / 20 = 40 seconds. Up
      // to 3 percent the guess would be too rough, and this also rules out dividing by zero.
      const etaSeconds = status === 'running' && percent > 3 ? Math.round((elapsed * (100 - percent)) / percent) : null
      return { id, label, ...meta, status, stage, percent, elapsedSeconds: Math.round(elapsed), etaSeconds, ...outcome }
    }

    function emit() {
      lastEmit = now()
      // A listener that throws must not fail the job, as this also runs inside the work's own
      // calls to `report`.
      try {
        onUpdate(snapshot())
      } catch (error) {
        console.warn('[video] 진행 상황을 알리지 못했어요:', messageOf(error))
      }
    }

    const report: Report = (progress) => {
      // Reports that arrive after the end must not alter the final state.
      if (status !== 'running') return
      stage = progress.stage || stage
      // A missing percentage becomes NaN, fails the check below and leaves the old value in place.
      const given = progress.percent ?? Number.NaN
      if (Number.isFinite(given)) percent = Math.min(100, Math.max(0, Math.round(given)))
      if (now() - lastEmit >= UPDATE_INTERVAL_MS) emit()
    }

    async function runWork() {
      try {
        outcome = { result: await work(report, controller.signal) }
        status = 'done'
        stage = '완료'
        percent = 100
      } catch (error) {
        outcome = { error: messageOf(error) }
        // The signal decides, not the kind of error: any failure after an abort counts as
        // cancelled. Work that finishes in spite of an abort is still `done`.
        status = controller.signal.aborted ? 'cancelled' : 'failed'
      }
      // Stops the elapsed time, which would otherwise keep growing in later snapshots.
      finishedAt = now()
      emit()
    }

    // Taken before the work runs, so the caller gets the starting state even if the work fails at
    // once.
    const first = snapshot()
    emit()
    // The work starts synchronously, so that it receives a cancel right after the start.
    jobs.set(id, { snapshot, abort: () => controller.abort(), ended: runWork() })
    return first
  }

  return {
    start,
    get: (id: string) => jobOf(id).snapshot(),
    list: () => [...jobs.values()].map((job) => job.snapshot()),

    /** The job's state at its end, after the timeout or at the caller's signal, whichever comes first. */
    async wait(id: string, timeoutMs = MAX_WAIT_MS, signal?: AbortSignal) {
      const job = jobOf(id)
      // A signal that is already aborted fires no further event, so the wait would last until the
      // timeout.
      if (signal?.aborted) return job.snapshot()
      await new Promise<void>((resolve) => {
        // Whichever of the three events comes first clears the timer and the listener. A later
        // call changes nothing, as a promise settles only once.
        const finish = () => {
          clearTimeout(timer)
          signal?.removeEventListener('abort', finish)
          resolve()
        }
        // Limited at both ends: 60000 becomes 30000, and a negative value becomes 0.
        const timer = setTimeout(finish, Math.max(0, Math.min(timeoutMs, MAX_WAIT_MS)))
        signal?.addEventListener('abort', finish)
        void job.ended.then(finish)
      })
      return job.snapshot()
    },

    /** Resolves once the job has ended. */
    async cancel(id: string) {
      const job = jobOf(id)
      job.abort()
      // The abort is only a request, so this lasts until the work settles. For a job that had
      // already ended, the state stays as it was.
      await job.ended
      return job.snapshot()
    },

    cancelAll() {
      // Does not wait for the jobs to stop, and has no effect on those that have ended.
      for (const job of jobs.values()) job.abort()
    },
  }
}

export type JobRunner = ReturnType<typeof createJobRunner>
