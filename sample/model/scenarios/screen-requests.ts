import type { Step, Turn } from './scenario.js'

const call = (tool: string, input = {}): Step => ({ call: [{ tool, input }] })
/** Some agents forward a result as JSON, with its quotes and line breaks escaped. */
const unescaped = (text = '') => text.replaceAll('\\"', '"').replaceAll('\\n', '\n')
export const refOf = (snapshot: string | undefined, element: string) =>
  new RegExp(`(ref_\\d+) ${element}`).exec(unescaped(snapshot))?.[1]
const problemOf = (result?: string) => /실패: ([^\n]*)/.exec(unescaped(result))?.[1]

export function pointAtCoupons({ results: [snapshot] }: Turn): Step[] {
  const button = refOf(snapshot, 'link "쿠폰 만들기"')
  const ref = button ?? refOf(snapshot, 'link "쿠폰"')
  const rest: Step[] = ref
    ? [
        call('screen_highlight', {
          ref,
          note: button ? '여기를 누르면 새 쿠폰을 만들어요.' : '쿠폰은 이 메뉴에서 만들어요.',
        }),
        { say: `화면에 표시한 ${button ? '' : '**쿠폰** 메뉴로 가서 '}**쿠폰 만들기**를 누르면 돼요.` },
      ]
    : [{ say: '이 화면에서는 쿠폰 메뉴를 찾지 못했어요. 렌필드에 로그인되어 있는지 확인해 주세요.' }]
  return [call('screen_snapshot'), ...rest]
}

const CAMPAIGN = {
  name: '주말 감사 캠페인',
  message: '#{고객명}님, 늘 찾아 주셔서 고마워요.\n며칠 동안만 드리는 혜택을 준비했어요.',
  hour: '11:00',
}

export function fillCampaign({ results: [manifest, filled, snapshot] }: Turn): Step[] {
  const start = call('form_manifest')
  if (problemOf(manifest)) return [start, { say: '캠페인 만들기 화면을 연 뒤에 다시 부탁해 주세요.' }]
  const write = call('form_set_fields', {
    fields: Object.entries(CAMPAIGN).map(([field_id, value]) => ({ field_id, value })),
  })
  if (problemOf(filled)) return [start, write, { say: '폼을 끝까지 채우지 못했어요. 화면에서 확인해 주세요.' }]
  return [
    start,
    write,
    call('screen_snapshot'),
    call('screen_highlight', { ref: refOf(snapshot, 'button "예약 등록"') ?? '', note: '확인하고 직접 눌러 주세요.' }),
    { say: '이름과 메시지, 보낼 시각을 채웠어요. 내용을 확인하고 **예약 등록**은 직접 눌러 주세요.' },
  ]
}

const PAGES: [words: RegExp, path: string, name: string][] = [
  [/주문/, '/orders', '주문'],
  [/쿠폰/, '/crm/coupons', '쿠폰'],
  [/광고/, '/dashboard/meta', '광고'],
  [/캠페인/, '/crm/campaigns', '캠페인'],
  [/메시지|문의/, '/crm/messages', '메시지'],
  [/소재/, '/creatives', '소재함'],
  [/영상/, '/video', '영상 편집'],
  [/리포트|보고서/, '/reports', '리포트'],
  [/홈|메인/, '/dashboard', '홈'],
]
const TO_MAKE = /(쿠폰|캠페인) ?(?:만들기|만드는|등록|작성|추가)/

/** Opens a page of the web app. Where a coupon or a campaign is made, there is a page of its own. */
export function openPage({ request, results: [moved] }: Turn): Step[] {
  const found = PAGES.find(([words]) => words.test(request))
  if (!found) return []
  const [, path, name] = found
  const isNew = TO_MAKE.test(request)
  const title = isNew ? `${name} 만들기` : name
  return [
    call('screen_navigate', { path: isNew ? `${path}/new` : path }),
    {
      say: problemOf(moved)
        ? `${title} 화면을 열지 못했어요. 왼쪽 메뉴에서 열어 주세요.`
        : `**${title}** 화면을 열었어요.`,
    },
  ]
}

function describeScreen({ results: [snapshot] }: Turn) {
  const headings = [...unescaped(snapshot).matchAll(/ heading "(.+?)"/g)].map(([, name]) => name)
  if (headings.length === 0) return problemOf(snapshot) ?? '화면에서 읽을 내용을 찾지 못했어요.'
  const [title, ...sections] = headings
  return [`지금 **${title}** 화면을 보고 있어요.\n`, ...sections.map((name) => `- ${name}`)].join('\n')
}

export const readScreen = (): Step[] => [call('screen_snapshot'), { say: describeScreen }]
