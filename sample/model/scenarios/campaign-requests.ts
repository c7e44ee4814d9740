import { type Clause, EXCEPTING } from '../language/understand.js'
import type { Step, ToolUse, Turn } from './scenario.js'
import { dataOf, failed } from './shop-answers.js'

export interface Campaigns {
  campaigns: { id: number; name: string; channel: string }[]
}

export const SCHEDULED: ToolUse = { tool: 'list_crm_campaigns', input: { status: 'scheduled' } }
export const ALL_STOPPED = '캠페인을 모두 멈췄어요'
export const quoted = (names: string[]) => names.map((name) => `'${name}'`).join(', ')

/** `names` and `except`: words of one campaign's name; `only`: whole names. */
type Channel = 'alimtalk' | 'sms' | 'email'
type Choice = 'all' | 'unclear' | { names: string[] } | { except: string[] } | { only: string[] } | { channel: Channel }

const PLAIN =
  /^(?:캠페인|알림톡|메시지|문자|예약|예약된|예약한|예약해|둔|놓은|걸어|campaigns?|scheduled)(?:들|을|를|은|는|이|가|도|만|의|이랑|한|된|해)*$/
const POINTING =
  /방금|아까|마지막|하나|첫|먼저|다음|그거|그것|이거|이것|저거|(?:^| )(?:그|이|저) |중에|\b(?:this|that|one|last|first|it)\b/

const FILLER =
  /^(?:좀|쫌|그냥|이제|일단|제발|빨리|저기|아|네|응|아니|지금|당장|혹시|얼른|나머지|그대로|두고|거|것|건|걸|please|now|just|so|the|new)$/

const letters = (text: string) => text.toLowerCase().replace(/[\s'"‘’“”]/g, '')

/** The words that can only belong to a campaign's name. */
const nameWords = (text: string) =>
  text
    .toLowerCase()
    .split(/[\s'"‘’“”,]+/)
    .map((word) => word.replace(/(?:이라는|라는|만|을|를|은|는|도|의)$/, ''))
    .filter((word) => word.length > 0 && !PLAIN.test(word) && !FILLER.test(word))

/** Words beside the verb with which a request means all campaigns. Any other word narrows it, so each counts whole. */
const EVERYTHING =
  /^(?:(?:캠페인|예약|메시지|걸려|걸어|나가|나갈|모두|모든|전부|다|싹|전체|우리|거|것|건|있|둔|놓은|싶|좀|쫌|그냥|일단|지금|당장|바로|빨리|얼른|제발|해|줘|주|부탁|시켜|할)(?:들|을|를|은|는|이|가|도|만|의|다|된|한|해|둔|있는|어|어요|은데|은데요|세요|줘|줘요|주세요|줄래|줄래요|요|드려요|드립니다|드릴게요|게|게요|래|래요|고)*|all|every|my|the|our|scheduled|campaigns?|please|can|could|you|just|now|of|them)$/
const CHANNELS: [RegExp, Channel][] = [
  [/알림톡|카톡/, 'alimtalk'],
  [/문자|sms/, 'sms'],
  [/이메일|메일|email/, 'email'],
]
const VERB = /^(?:다|싹|모두|전부)?(?:멈|중지|중단|정지|취소|스톱|스탑|그만|stop|pause|cancel|halt|꺼|끄)/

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

/** Leaves out the verb, and what precedes "don't stop, but". */
const withoutVerb = (request: string) =>
  request
    .replace(/^.*지(?:는|도|를)? ?(?:말고|말구|마시고|않고),? ?/s, '')
    .replace(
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
  const [listed, ...others] = turn.results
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
    const words = typeof choice === 'object' && ('names' in choice ? choice.names : 'except' in choice && choice.except)
    const isUnknown = words && words.length > 0 && matching(words).length === 0
    if (isUnknown && otherwise) return [start, ...otherwise]
    const missing = isUnknown ? '그런 이름으로 예약된 캠페인은 없어요. ' : ''
    const say = `${missing}어느 캠페인을 멈출까요? 지금 예약된 캠페인은 ${quoted(campaigns.map(({ name }) => name))}예요. 아직 바뀐 것은 없어요.`
    return [start, { say }]
  }
  const names = quoted(stopped.map(({ name }) => name))
  const done =
    choice === 'all' ? `예약된 ${ALL_STOPPED}: ${names}.` : `${names} 캠페인을 멈췄어요. 다른 캠페인은 그대로예요.`
  const problems = others.filter((result) => !dataOf(result))
  return [
    start,
    ...stopped.map(({ id }, index) => cancel(id, careless && index === stopped.length - 1)),
    {
      say: problems.length > 0 ? failed(problems.at(-1)) : `${done} 초안으로 돌려놓아서 언제든 다시 예약할 수 있어요.`,
    },
  ]
}

export const askWhich = (turn: Turn) => stopCampaigns(turn, 'unclear')

/** A question, such as "can it be stopped?", stops nothing. */
export const stopRequested = (turn: Turn, clause: Clause) =>
  stopCampaigns(turn, clause.isOrder ? choiceOf(clause, turn.request) : 'unclear')

/** The answer that asks for a name, to which the next message may be one. */
export const ASKS_WHICH = /어느 캠페인을 멈출까요\?/
const PLACES = [/첫|처음|1번|first/, /두 ?번|둘째|2번|second/, /세 ?번|셋째|3번|third/]

/** The campaigns that an answer to that question means: all, by their place in it, or by name. */
function answerTo(question: string, request: string): Choice {
  const except = EXCEPTING.exec(request)?.[1]
  if (except) return { except: nameWords(except) }
  if (/^(?:모두|전부|다|싹 다|둘 ?다|셋 ?다|all|both)(?:요|\s|$)/.test(request)) return 'all'
  const offered = [...question.matchAll(/'([^']+)'/g)].map(([, name]) => name!)
  const place = /마지막|last/.test(request) ? offered.length - 1 : PLACES.findIndex((words) => words.test(request))
  const names = nameWords(withoutVerb(request))
  const isPlace = names.every((word) =>
    /^(?:첫|처음|두|세|번|번째|[123]번|둘째|셋째|마지막|거|것|걸|거요|first|second|third|last|one)/.test(word),
  )
  return isPlace && offered[place] ? { only: [offered[place]] } : { names }
}

export const stopNamed = (turn: Turn, otherwise?: Step[]) =>
  stopCampaigns(turn, answerTo(turn.history.at(-1)?.answer ?? '', turn.request), { otherwise })
