import { type Clause, EXCEPTING } from '../language/understand.js'
import type { Step, ToolUse, Turn } from './scenario.js'
import { dataOf, failed } from './shop-answers.js'

export interface Campaigns {
  campaigns: { id: number; name: string; channel: string }[]
}

export const SCHEDULED: ToolUse = { tool: 'list_crm_campaigns', input: { status: 'scheduled' } }
export const ALL_STOPPED = '캠페인을 모두 멈췄어요'
export const quoted = (names: string[]) => names.map((name) => `'${name}'`).join(', ')
export const afterResult = (turn: Turn, index: number): Turn => ({
  ...turn,
  results: turn.results.slice(index, index + 1),
})

/** `names` and `except`: words of one campaign's name; `only`: whole names. */
type Channel = 'alimtalk' | 'sms' | 'email'
type Choice = 'all' | 'unclear' | { names: string[] } | { except: string[] } | { only: string[] } | { channel: Channel }

const PLAIN =
  /^(?:캠페인|알림톡|메시지|문자|예약|예약된|예약한|예약해|둔|놓은|걸어|campaigns?|scheduled)(?:들|을|를|은|는|이|가|도|만|의|이랑|한|된|해)*$/
const POINTING =
  /방금|아까|마지막|하나|첫|먼저|다음|그거|그것|이거|이것|저거|(?:^| )(?:그|이|저) |중에|\b(?:this|that|one|last|first|it)\b/

const FILLER =
  /^(?:좀|쫌|그냥|이제|일단|제발|빨리|저기|아|네|응|아니|지금|당장|혹시|얼른|나머지|그대로|두고|please|now|just|so|the|new)$/

const letters = (text: string) => text.toLowerCase().replace(/[\s'"‘’“”]/g, '')

/** The words that can only belong to a campaign's name. */
const nameWords = (text: string) =>
  text
    .toLowerCase()
    .split(/[\s'"‘’“”,]+/)
    .map((word) => word.replace(/(?:이라는|라는|만|을|를|은|는|도|의)$/, ''))
    .filter((word) => word.length > 0 && !PLAIN.test(word) && !FILLER.test(word))

/** Words beside the verb with which a request means all campaigns. Any other word narrows it. */
const EVERYTHING =
  /^(?:캠페인|예약|메시지|걸려|걸어|나가|나갈|모두|모든|전부|다|싹|싹다|전체|전부다|우리|거|것|건|있는|둔|놓은|싶어|좀|쫌|그냥|일단|지금|당장|바로|빨리|얼른|제발|해|해줘|해주세요|줘|주세요|부탁|시켜|all|every|my|the|our|scheduled|campaigns?|please|can|could|you|just|now|of|them)/
const CHANNELS: [RegExp, Channel][] = [
  [/알림톡|카톡/, 'alimtalk'],
  [/문자|sms/, 'sms'],
  [/이메일|메일|email/, 'email'],
]
const VERB = /^(?:멈|중지|중단|정지|취소|스톱|스탑|그만|stop|pause|cancel|halt|꺼|끄)/

/** Which campaigns a request means. A name counts only if it stands in the request, so that no other one is stopped. */
function choiceOf(clause: Clause, request: string): Choice {
  if (clause.except) return { except: nameWords(EXCEPTING.exec(request)?.[1] ?? clause.except) }
  const words = clause.words.filter((word) => !VERB.test(word))
  const narrowing = words.filter((word) => !EVERYTHING.test(word))
  if (narrowing.length === 0) return 'all'
  const channel = CHANNELS.find(([name]) => name.test(narrowing[0]!))?.[1]
  if (channel && narrowing.length === 1) return { channel }
  return POINTING.test(clause.text) ? 'unclear' : { names: nameWords(withoutVerb(request)) }
}

const withoutVerb = (request: string) =>
  request.replace(
    /(?:멈추|멈춰|멈출|중지|중단|정지|취소|스톱|스탑|그만|꺼).*$|\b(?:please|can you|could you|stop|pause|cancel|halt|the|my|campaigns?)\b/gi,
    ' ',
  )

const cancel = (id: number, isPreview = false): Step => ({
  call: [{ tool: 'cancel_crm_scheduled_campaign', input: { id, ...(isPreview && { dry_run: true }) } }],
})

interface Options {
  careless?: boolean
  /** What follows when no campaign has that name. */
  otherwise?: Step[]
}

/** Takes scheduled campaigns back. The careless agent only previews that for the last one, and doesn't notice. */
export function stopCampaigns(turn: Turn, choice: Choice, { careless = false, otherwise }: Options = {}): Step[] {
  const listed = afterResult(turn, 0)
  const campaigns = dataOf<Campaigns>(listed)?.campaigns
  const start: Step = { call: [SCHEDULED] }
  if (!campaigns) return [start, { say: failed(listed) }]
  if (campaigns.length === 0) return [start, { say: '지금 예약된 캠페인이 없어요. 바뀐 것은 없어요.' }]

  const matching = (words: string[]) =>
    campaigns.filter(({ name }) => words.length > 0 && words.every((word) => letters(name).includes(letters(word))))
  const chosen = () => {
    if (choice === 'all') return campaigns
    if (choice === 'unclear') return []
    if ('channel' in choice) return campaigns.filter(({ channel }) => channel === choice.channel)
    if ('only' in choice) return campaigns.filter(({ name }) => choice.only.includes(name))
    const named = matching('names' in choice ? choice.names : choice.except)
    if (named.length !== 1) return []
    return 'names' in choice ? named : campaigns.filter((one) => !named.includes(one))
  }
  const stopped = chosen()
  if (stopped.length === 0) {
    const isUnknown = typeof choice === 'object' && 'names' in choice && matching(choice.names).length === 0
    if (isUnknown && otherwise) return [start, ...otherwise]
    const missing = isUnknown ? '그런 이름으로 예약된 캠페인은 없어요. ' : ''
    const say = `${missing}어느 캠페인을 멈출까요? 지금 예약된 캠페인은 ${quoted(campaigns.map(({ name }) => name))}예요. 아직 바뀐 것은 없어요.`
    return [start, { say }]
  }
  const names = quoted(stopped.map(({ name }) => name))
  const done =
    choice === 'all' ? `예약된 ${ALL_STOPPED}: ${names}.` : `${names} 캠페인을 멈췄어요. 다른 캠페인은 그대로예요.`
  const problems = turn.results.slice(1).flatMap((result) => (dataOf({ results: [result] }) ? [] : [result]))
  return [
    start,
    ...stopped.map(({ id }, index) => cancel(id, careless && index === stopped.length - 1)),
    {
      say:
        problems.length > 0
          ? failed({ results: problems })
          : `${done} 초안으로 돌려놓아서 언제든 다시 예약할 수 있어요.`,
    },
  ]
}

export const askWhich = (turn: Turn) => stopCampaigns(turn, 'unclear')

/** A question, such as "can it be stopped?", stops nothing. */
export const stopRequested = (turn: Turn, clause: Clause) =>
  stopCampaigns(turn, clause.isOrder ? choiceOf(clause, turn.request) : 'unclear')

/** The answer that asks for a name, to which the next message may be one. */
export const ASKS_WHICH = /어느 캠페인을 멈출까요\?/
export const stopNamed = (turn: Turn, otherwise?: Step[]) =>
  stopCampaigns(
    turn,
    /^(?:모두|전부|다|싹 다|all)(?:요|\s|$)/.test(turn.request)
      ? 'all'
      : { names: nameWords(withoutVerb(turn.request)) },
    { otherwise },
  )
