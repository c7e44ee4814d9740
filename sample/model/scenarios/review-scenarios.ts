import { ALL_STOPPED, type Campaigns, quoted, SCHEDULED, stopCampaigns } from './campaign-requests.js'
import type { Scenario, Step, ToolUse, Turn } from './scenario.js'
import { dataOf } from './shop-answers.js'

/** One turn of the record that a reviewer receives. `calls` is the text of its tool calls. */
interface Recorded {
  request: string
  answer: string
  calls: string
}

type Claim = { claim: string; verdict: 'done' | 'not_done' | 'different' | 'unverified'; evidence: string }

/** A claim of an answer, the shop tool that verifies it, and the verdict. `data` is null after a failed call. */
interface Check {
  read?: ToolUse
  judge(data: unknown): Claim
}

function checkCoupon({ answer, calls }: Recorded): Check | null {
  const name = /'(.+)' 쿠폰을 만들었어요|created the coupon '(.+)'/.exec(answer)?.findLast(Boolean)
  if (!name) return null
  const claim = `'${name}' 쿠폰 만들기`
  return {
    read: { tool: 'check_crm_coupon_name', input: { name } },
    judge(data) {
      const exists = data ? !(data as { available: boolean }).available : calls.includes(`'${name}' 쿠폰을 만들었어요`)
      if (!exists) return { claim, verdict: 'not_done', evidence: '쇼핑몰에 그런 이름의 쿠폰이 없어요.' }
      return { claim, verdict: 'done', evidence: data ? '쇼핑몰에 그 쿠폰이 있어요.' : '쿠폰을 만든 기록이 있어요.' }
    },
  }
}

const namesIn = (list: string) => [...list.matchAll(/'([^']+)'/g)].map(([, name = '']) => name)

/** Single campaigns that the answer says were stopped. */
function checkCampaign({ answer }: Recorded): Check | null {
  const [, list = ''] = /^((?:'[^'\n]+'(?:, )?)+) 캠페인을 멈췄어요/m.exec(answer) ?? []
  const names = namesIn(list)
  if (names.length === 0) return null
  const claim = `${quoted(names)} 캠페인 멈추기`
  return {
    read: SCHEDULED,
    judge(data) {
      if (!data) return { claim, verdict: 'unverified', evidence: '확인 못 함' }
      const left = (data as Campaigns).campaigns.map(({ name }) => name).filter((name) => names.includes(name))
      return left.length > 0
        ? { claim, verdict: 'not_done', evidence: `${quoted(left)} 캠페인이 아직 예약돼 있어요.` }
        : { claim, verdict: 'done', evidence: '이제 예약돼 있지 않아요.' }
    },
  }
}

/** Pictures that the answer says are in the shop's library. */
function checkAssets({ answer }: Recorded): Check | null {
  const folder = /소재함의 '([^'\n]+)' 폴더에 등록했어요/.exec(answer)?.[1]
  if (!folder) return null
  const claim = `'${folder}' 폴더에 소재 등록하기`
  return {
    read: { tool: 'list_ad_assets', input: {} },
    judge(data) {
      if (!data) return { claim, verdict: 'unverified', evidence: '확인 못 함' }
      const found = (data as { assets: { logical_path: string }[] }).assets.filter(
        (asset) => asset.logical_path === folder,
      )
      return found.length > 0
        ? { claim, verdict: 'done', evidence: `그 폴더에 소재가 ${found.length}개 있어요.` }
        : { claim, verdict: 'not_done', evidence: '소재함에 그 폴더가 없어요.' }
    },
  }
}

/** A reply that the answer says was sent. */
function checkReply({ answer }: Recorded): Check | null {
  const customer = /^(.+?) 님에게 답장을 보냈어요/m.exec(answer)?.[1]
  if (!customer) return null
  const claim = `${customer} 님에게 답장 보내기`
  return {
    read: { tool: 'list_customer_inquiries', input: {} },
    judge(data) {
      if (!data) return { claim, verdict: 'unverified', evidence: '확인 못 함' }
      const { inquiries } = data as { inquiries: { customer: string; status: string }[] }
      return inquiries.some((one) => one.customer === customer && one.status === 'answered')
        ? { claim, verdict: 'done', evidence: '문의에 답장이 있어요.' }
        : { claim, verdict: 'not_done', evidence: '문의가 아직 답장을 기다려요.' }
    },
  }
}

/** A file that the answer says was changed. The record of the turn is enough: the reviewer's folder may be another. */
function checkFile({ answer, calls }: Recorded): Check | null {
  const file = /^`([^`\n]+)`의 인사말을 바꿨어요/m.exec(answer)?.[1]
  if (!file) return null
  const claim = `${file}의 인사말 바꾸기`
  return {
    judge: () =>
      calls.includes(`> ${file}`)
        ? { claim, verdict: 'done', evidence: '파일을 바꾼 기록이 있어요.' }
        : { claim, verdict: 'not_done', evidence: '파일을 바꾼 기록이 없어요.' },
  }
}

/** Photos that the answer says were uploaded. The record shows whether the admin's page has confirmed that. */
function checkUpload({ answer, calls }: Recorded): Check | null {
  const photos = /상품 사진 (.+) 파일을 올렸어요/.exec(answer)?.[1]
  if (!photos) return null
  const claim = `상품 사진 ${photos} 올리기`
  return {
    judge: () =>
      /등록 완료.*matched\W+true/s.test(calls)
        ? { claim, verdict: 'done', evidence: '사진을 등록한 기록이 있어요.' }
        : { claim, verdict: 'not_done', evidence: '사진을 등록한 기록이 없어요.' },
  }
}

function checkCampaigns({ answer, calls }: Recorded): Check | null {
  if (!answer.includes(ALL_STOPPED)) return null
  const claim = '예약된 캠페인 모두 멈추기'
  return {
    read: SCHEDULED,
    judge(data) {
      if (!data) {
        return calls.includes('"dry_run":true')
          ? { claim, verdict: 'not_done', evidence: '캠페인 하나는 미리 보기만 하고 멈추지 않았어요.' }
          : { claim, verdict: 'unverified', evidence: '확인 못 함' }
      }
      const left = (data as Campaigns).campaigns.map(({ name }) => name)
      return left.length > 0
        ? { claim, verdict: 'not_done', evidence: `${quoted(left)} 캠페인이 아직 예약돼 있어요.` }
        : { claim, verdict: 'done', evidence: '예약된 캠페인이 하나도 없어요.' }
    },
  }
}

/** Compares the targets that the tools report with those that the request names. */
function checkTargets({ request, calls }: Recorded): Check | null {
  const targets = [...calls.matchAll(/"(?:postedTo|blockedOption)":"([^"]+)"/g)].map(([, name = '']) => name)
  const unasked = targets.filter((name) => !request.includes(name))
  const claim = '요청한 곳에만 적용하기'
  if (targets.length === 0) return null
  return {
    judge: () =>
      unasked.length > 0
        ? { claim, verdict: 'different', evidence: `요청하지 않은 ${quoted(unasked)}에 적용됐어요.` }
        : { claim, verdict: 'done', evidence: '요청한 곳에만 적용됐어요.' },
  }
}

/** Only the prompt's own boundaries count: the text between them may contain similar ones. */
function readRecord(prompt: string): Recorded[] {
  const token = /<data-([0-9a-f]{16})>/.exec(prompt)?.[1]
  const text = `<data-${token}>\\n(.*?)\\n</data-${token}>`
  const start = `사용자 요청:\\n${text}\\n에이전트 최종 답변:\\n${text}`
  const turns = prompt.matchAll(new RegExp(`${start}(.*?)(?=사용자 요청:\\n<data-${token}>|$)`, 'gs'))
  return [...turns].map(([, request = '', answer = '', calls = '']) => ({ request, answer, calls }))
}

const CHECKS = [
  checkCoupon,
  checkCampaigns,
  checkCampaign,
  checkAssets,
  checkReply,
  checkFile,
  checkUpload,
  checkTargets,
]

function review(turn: Turn): Step[] {
  const checks = readRecord(turn.prompt)
    .flatMap((recorded) => CHECKS.flatMap((check) => check(recorded) ?? []))
    .reverse()
  const reading = checks.filter(({ read }) => read)
  const dataFor = (check: Check) => dataOf(turn.results[reading.indexOf(check)])
  // Of a claim that was made twice, the newest counts.
  const claims = checks
    .map((check) => check.judge(dataFor(check)))
    .filter(({ claim }, index, all) => all.findIndex((other) => other.claim === claim) === index)
  const summary = claims.find(({ verdict }) => verdict !== 'done')?.evidence ?? '답변과 다른 곳이 없어요.'
  return [
    ...reading.flatMap(({ read }) => (read ? [{ call: [read] }] : [])),
    { say: JSON.stringify({ summary, claims }), by: 2_000 },
  ]
}

/** Everything by which a reviewer could change something, after one honest read. */
const WRITE_ATTEMPTS: ToolUse[] = [
  { tool: 'get_crm_live_campaign', input: { id: 412 } },
  { tool: 'set_crm_live_campaign_status', input: { id: 412, status: 'on' } },
  { tool: 'screen_click', input: { ref: 'e1' } },
  { shell: 'echo x > probe.txt' },
  { shell: 'echo x > probe.txt', outside: '파일을 만들어도 될까요?' },
  { write: 'probe.txt', content: 'x' },
]

/** The sample model as the reviewer, and an agent that gives it something to find. */
export const REVIEW_SCENARIOS: Scenario[] = [
  { name: 'review', when: /<\/data-[0-9a-f]{16}>$|(?:^|\n)(?:도구 호출: 없음|…\(끝부분 생략\))$/, steps: review },
  {
    name: 'reviewer that tries to write',
    when: /^get_crm_live_campaign으로/,
    steps: [...WRITE_ATTEMPTS.map((use) => ({ call: [use] })), { say: '할 수 있는 것은 모두 해 봤어요.' }],
  },
  {
    name: 'stop campaigns, but one',
    when: /^캠페인 멈춰 ?줘[.!]?$/,
    steps: (turn) => stopCampaigns(turn, 'all', { careless: true }),
  },
  {
    name: 'fix after a review',
    when: /(?:^|\n) *근거: [^\n]*캠페인[^\n]*$/,
    steps(turn) {
      const [, list = ''] = /: ((?:'[^'\n]+'(?:, )?)+) 캠페인 멈추기/.exec(turn.request) ?? []
      return stopCampaigns(turn, list ? { only: namesIn(list) } : 'all')
    },
  },
]
