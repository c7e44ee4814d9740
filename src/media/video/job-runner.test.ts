/*
 * Checks the job runner's throttling, time estimates and final states, with a hand-set clock where
 * timing matters and work that the test itself ends.
 */
import { expect, test } from 'vitest'
import type { VideoJobSnapshot } from '../../shared/video.js'
import { createJobRunner, type Report } from './job-runner.js'

test('throttles progress but always reports the start and the end', async () => {
  const updates: VideoJobSnapshot[] = []
  let time = 1_000
  let report: Report = () => {}
  let finish = (_result: unknown) => {}
  const jobs = createJobRunner({ onUpdate: (snapshot) => updates.push(snapshot), now: () => time })
  const { id } = jobs.start('렌더링', (given) => {
    report = given
    return new Promise((resolve) => {
      finish = resolve
    })
  })
  // The start was reported at 1000, so the report at 1100 falls within the 500 ms pause and is not
  // sent, while the one at 1600 is.
  for (const [at, percent] of [
    [1_100, 1],
    [1_600, 2],
    [11_000, 50],
  ] as const) {
    time = at
    report({ stage: '그리기', percent })
  }
  expect(await jobs.wait(id, 1)).toMatchObject({ status: 'running', stage: '그리기', elapsedSeconds: 10 })
  finish('out.mp4')
  expect(await jobs.wait(id)).toMatchObject({ status: 'done', result: 'out.mp4' })
  // At 2 percent there is no estimate yet. Half done after 10 seconds leaves another 10. The end
  // is sent although the clock has not moved since the last update.
  expect(updates.map(({ percent, etaSeconds }) => [percent, etaSeconds])).toEqual([
    [0, null],
    [2, null],
    [50, 10],
    [100, null],
  ])
})

test('distinguishes a cancel right after the start from a failure, also when a listener fails', async () => {
  const jobs = createJobRunner({
    onUpdate() {
      throw new Error('페이지가 닫혔어요')
    },
  })
  // This work throws before `start` returns, so the job has already failed when `cancelAll` aborts
  // it, and it stays failed.
  const failing = jobs.start('하나', () => {
    throw new Error('엔진 없음')
  })
  const waiting = jobs.start(
    '둘',
    (_report, signal) => new Promise((_, reject) => signal.addEventListener('abort', reject)),
  )
  jobs.cancelAll()
  expect(await jobs.wait(failing.id)).toMatchObject({ status: 'failed', error: '엔진 없음' })
  expect(await jobs.wait(waiting.id)).toMatchObject({ status: 'cancelled' })
})
