import { randomUUID } from 'node:crypto'
import { PATHS } from '../../work-site/admin-pages.js'
import { attachedPictures } from './attached-pictures.js'
import type { Step, Turn } from './scenario.js'
import { failed } from './shop-answers.js'

interface Outcome {
  status?: string
  message?: string
  tabId?: string
  url?: string
  data?: { tabId?: string; url?: string; text?: string }
}

/** A browser tool's result, without what the agent has added to it. */
function outcomeOf(result = ''): Outcome {
  const found = /\{"status".*\}/.exec(result)
  return found ? JSON.parse(found[0]) : {}
}

/**
 * Logs in to the admin, opens one of its pages and reads it; the given steps follow. The first browser call that
 * doesn't succeed ends the turn with its message.
 */
function inAdmin(turn: Turn, path: string, next: (tabId: string, snapshot: string) => Step[]): Step[] {
  const outcomes = turn.results.map(outcomeOf)
  const login = { ...outcomes[0], ...outcomes[0]?.data }
  const tabId = login.tabId ?? ''
  const steps: Step[] = [
    { say: '카페24 관리자를 열어 볼게요.' },
    { call: [{ tool: 'browser_cafe24_login', input: {} }] },
    act(tabId, { action: 'navigate', url: login.url && new URL(path, login.url).href }),
    { call: [{ tool: 'browser_snapshot', input: { tabId } }] },
    ...next(tabId, outcomes[2]?.data?.text ?? ''),
  ]
  const failedAt = outcomes.findIndex(({ status }) => status !== 'succeeded')
  if (failedAt < 0) return steps
  const lastCall = steps.filter((step) => 'call' in step)[failedAt]!
  const say = outcomes[failedAt]?.message ?? failed(turn.results[failedAt])
  return [...steps.slice(0, steps.indexOf(lastCall) + 1), { say }]
}

const act = (tabId: string, input: object): Step => ({
  call: [{ tool: 'browser_act', input: { tabId, commandId: randomUUID(), ...input } }],
})

function orderTable(snapshot: string) {
  const cells = [...snapshot.matchAll(/ cell "(.*)"/g)].map(([, name]) => name)
  const rows = cells.flatMap((cell, at) => (/^A-\d+$/.test(cell ?? '') ? [cells.slice(at, at + 5)] : []))
  const lines = rows.map((row) => `| ${row.join(' | ')} |`).join('\n')
  return `오늘 주문은 ${rows.length}건이에요.\n\n| 주문번호 | 주문자 | 상품 | 결제 금액 | 상태 |\n|---|---|---|---:|---|\n${lines}`
}

const named = (files: readonly string[]) => files.map((file) => `\`${file.split(/[\\/]/).at(-1)}\``).join(', ')

function uploadSteps(files: string[], tabId: string, snapshot: string): Step[] {
  return [
    act(tabId, { action: 'upload', ref: /\[(\w+)\] button "사진 추가"/.exec(snapshot)?.[1], files }),
    ...files.map((file) => act(tabId, { action: 'waitFor', text: `${file.split(/[\\/]/).at(-1)} 등록 완료` })),
    { say: `상품 사진 ${named(files)} 파일을 올렸어요.` },
  ]
}

export const ordersInAdmin = (turn: Turn): Step[] =>
  inAdmin(turn, PATHS.orders, (_tabId, snapshot) => [{ say: orderTable(snapshot) }])

/** Uploads the user's own photos, and nothing in their place. */
export function uploadPhotos(turn: Turn): Step[] {
  const files = attachedPictures(turn)
  if (files.length === 0) return [{ say: '올릴 사진을 첨부하고 다시 부탁해 주세요. 아직 올린 것은 없어요.' }]
  return inAdmin(turn, PATHS.photos, (tabId, snapshot) => uploadSteps(files, tabId, snapshot))
}
