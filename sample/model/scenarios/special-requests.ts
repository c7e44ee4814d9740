import { fileURLToPath } from 'node:url'
import { dayText } from '../../shop/data/calendar.js'
import { daysOf, lastDays, numberOf, today } from '../language/periods.js'
import { type Clause, EXPORT, FROM_WHERE, isEnglish, type Meaning } from '../language/understand.js'
import { isKnown } from '../language/vocabulary.js'
import { advise, plan } from './advice.js'
import { attachedPictures } from './attached-pictures.js'
import { ordersInAdmin, uploadPhotos } from './browser-requests.js'
import { makeCreatives } from './creative-requests.js'
import type { Step, ToolUse, Turn } from './scenario.js'
import { fillCampaign, openPage, pointAtCoupons, readScreen } from './screen-requests.js'
import { showSegments, storeRegulars } from './segments.js'
import { answerWith, chart, type Piece, type Row, rowsOf, table, won } from './shop-answers.js'
import { defineStyle } from './video-scenarios.js'

interface Special {
  name: string
  /** The whole request, in lower case. */
  when: RegExp
  acts?: Clause['act'][]
  unless?: RegExp
  steps(turn: Turn, meaning: Meaning): Step[]
}

const PHOTO = fileURLToPath(new URL('../../home/cream.png', import.meta.url))
const SAMPLE_PHOTO = `샘플에 있는 상품 사진은 '수분 크림' 하나예요.\n\n![수분 크림](<${PHOTO}>)`

const periodOf = (clauses: Clause[], days = 30) => clauses.flatMap(({ periods }) => periods)[0] ?? lastDays(days)
const one = (calls: ToolUse[], say: Piece['say']) => answerWith([{ calls, say }])

const GROUPS: [RegExp, string, string][] = [
  [/요일/, 'weekday', '요일'],
  [/시간대|시간별|몇 ?시/, 'hour', '시간대'],
  [new RegExp(`유입|경로|${FROM_WHERE.source}`), 'source', '들어온 경로'],
  [/금액대/, 'price_band', '주문 금액대'],
]

/** Sales or orders by weekday, hour or source. */
function byGroup({ request }: Turn, { clauses }: Meaning): Step[] {
  const [, group, title] = GROUPS.find(([words]) => words.test(request))!
  const isOrders = /주문/.test(request) && !/매출/.test(request)
  const measure = isOrders ? 'order_count' : 'revenue'
  const period = periodOf(clauses)
  return one([{ tool: `get_${measure}_by_${group}`, input: daysOf(period) }], ([data]) => {
    const rows = rowsOf(data!.rows)
    const name = isOrders ? '주문' : '매출'
    const text = (value: unknown) => (isOrders ? `${Number(value).toLocaleString('ko-KR')}건` : won(Number(value)))
    const best = rows.reduce((top, row) => (Number(row[measure]) > Number(top[measure]) ? row : top), rows[0]!)
    return [
      `${period.ko} ${title}별 ${name}이에요. '${best[group]}'에 가장 많았어요(${text(best[measure])}).`,
      chart(
        'bar',
        name,
        isOrders ? '건' : '원',
        rows.map((row) => [String(row[group]), Number(row[measure])]),
      ),
      table(
        [title, name],
        rows.map((row) => [String(row[group]), text(row[measure])]),
      ),
    ].join('\n\n')
  })
}

const KINDS: Record<string, (row: Row) => string> = {
  percent: ({ value }) => `${value}%`,
  amount: ({ value }) => won(Number(value)),
}

const PERSON = /([가-힣]{2,4}) ?(?:님|씨|고객님?)(?:이|은|는|의|께서)? /

const PLATFORMS: [RegExp, string][] = [
  [/네이버|naver/, 'naver'],
  [/구글|google/, 'google'],
  [/카카오 ?(?:모먼트|광고)|kakao/, 'kakao_moment'],
  [/틱톡|tiktok/, 'tiktok'],
]

/** Requests with an answer of their own, tried in this order. */
const SPECIALS: Special[] = [
  {
    name: 'segment preview',
    when: /세그먼트.*미리|(?:번|회) ?이상 ?(?:산|구매|주문).*몇 ?명/,
    unless: /보내|발송/,
    steps({ request }) {
      const days = numberOf(/(\d+) ?일/.exec(request)?.[1] ?? '30')
      const minimumOrders = numberOf(/(\d+|한|두|세|네|다섯) ?(?:번|회)/.exec(request)?.[1] ?? '2')
      return one([{ tool: 'preview_crm_segment', input: { days, minimumOrders } }], ([data]) => {
        const count = ['', '한', '두', '세', '네', '다섯'][minimumOrders] ?? minimumOrders
        return `최근 ${days}일에 ${count} 번 이상 산 고객은 ${data!.size}명이에요. 저장하지는 않았어요.`
      })
    },
  },
  {
    name: 'new segment',
    when: /문의.*자주 사는 (?:고객|손님).*고객군/,
    steps: () => answerWith([storeRegulars()]),
  },
  {
    name: 'campaign dry run',
    when: /캠페인.*검증만/,
    steps() {
      const campaign = { name: '감사 인사', channel: 'alimtalk', segmentId: 'all', message: '늘 고맙습니다.' }
      const input = { ...campaign, sendAt: `${dayText(today() + 1)}T11:00:00+09:00`, dry_run: true }
      return one(
        [{ tool: 'create_crm_scheduled_campaign', input }],
        ([data]) => `이대로 예약하면 ${data!.audience}명에게 가요. 등록하지는 않았어요.`,
      )
    },
  },
  { name: 'point at coupons', when: /화면.*쿠폰.*(?:어디|어떻게)/, steps: pointAtCoupons },
  { name: 'fill the campaign form', when: /(?:캠페인|폼|양식).*채워/, unless: /말고|쿠폰/, steps: fillCampaign },
  {
    name: 'read the screen',
    when: /^(?:이|현재|지금|보고 ?있는|지금 보는)? ?화면을? ?(?:좀 )?(?:읽어|요약|설명|정리|봐)/,
    steps: readScreen,
  },
  {
    name: 'open a page',
    when: /(?:페이지|화면|메뉴|탭|창|만들기)(?:을|를|으로|로|에|좀)? ?(?:좀 |한번 |바로 )?(?:열어|열고|열래|이동|가 ?줘|가자|띄워|들어가|넘어가)/,
    unless: /카페24|새 ?탭|업무|브라우저|말고|지 ?마/,
    steps: openPage,
  },
  {
    name: 'orders in the admin',
    when: /(?:카페24|cafe24).*(?:주문|order)/,
    acts: ['look'],
    unless: /취소|환불|반품|배송|어제|지난/,
    steps: ordersInAdmin,
  },
  {
    name: 'product photo',
    when: /(?:상품|제품)? ?사진.{0,12}(?:올려|업로드|등록해)|upload .*(?:photo|picture)/,
    unless: /내려|말고|소재|인스타|광고/,
    steps: uploadPhotos,
  },
  {
    name: 'message creatives',
    when: /(?:소재|배너|카드뉴스|이미지|포스터).{0,14}(?:만들|그려|제작)|(?:make|create) .*(?:banner|creative|poster)/,
    unless: /광고 ?(?:세트|캠페인)|영상|말고/,
    steps: makeCreatives,
  },
  {
    name: 'asset library',
    when: /소재함|소재 ?(?:목록|보여|뭐 ?있)/,
    acts: ['look'],
    unless: /광고|바꿔/,
    steps: () =>
      one([{ tool: 'list_ad_assets', input: {} }], ([data]) => {
        const rows = rowsOf(data!.assets)
        if (rows.length === 0)
          return '소재함이 아직 비어 있어요. "수분 크림 사진으로 메시지 소재 만들어줘"라고 해 보세요.'
        const cells = rows.slice(-10).map((row) => [String(row.file_name), String(row.logical_path)])
        return `소재함에 소재가 ${rows.length}개 있어요. 왼쪽 메뉴의 **소재함**에서 볼 수 있어요.\n\n${table(['파일', '폴더'], cells)}`
      }),
  },
  {
    name: 'attached files',
    when: /^(?:이|첨부한) ?(?:사진|그림|파일)들?[을은]? ?(?:좀 )?(?:봐|어때)/,
    steps: (turn) => {
      const count = attachedPictures(turn).length
      return [
        {
          say: `${count > 0 ? `사진 ${count}장을 받았어요.` : '파일을 받았지만 내용은 읽지 못해요.'} 사진으로는 이런 일을 할 수 있어요: "상품 사진 올려줘", "이 사진으로 메시지 소재 만들어줘"`,
        },
      ]
    },
  },
  {
    name: 'picture',
    when: /.*(?:사진|그림|이미지).*(?:보여|있어)|show .*(?:photo|picture|image)/,
    acts: ['look'],
    unless: /첨부/,
    steps: ({ request }) => [
      {
        say: isEnglish(request)
          ? SAMPLE_PHOTO.replace(/^.*\n\n/, 'The sample has one product photo.\n\n')
          : SAMPLE_PHOTO,
      },
    ],
  },
  {
    name: 'video',
    when: /(?:영상|비디오|릴스|쇼츠).{0,12}(?:만들|제작)|(?:make|create) .*(?:video|reel)/,
    unless: /말고|지 ?마/,
    steps: defineStyle,
  },
  {
    name: 'other ad channels',
    when: /(?:네이버|구글|카카오 ?(?:모먼트|광고)|틱톡|naver|google|kakao|tiktok)/,
    acts: ['look'],
    steps({ request }, { clauses }) {
      const [, id] = PLATFORMS.find(([words]) => words.test(request.toLowerCase())) ?? []
      if (!id) return []
      return one([{ tool: `get_${id}_dashboard_summary`, input: daysOf(periodOf(clauses)) }], () => '')
    },
  },
  {
    name: 'ad channels',
    when: /광고 ?(?:채널|매체)|ad channels/,
    acts: ['look'],
    steps: (_, { clauses }) =>
      one(
        [
          { tool: 'list_accessible_shops', input: {} },
          { tool: 'get_ad_channel_metrics', input: daysOf(periodOf(clauses, 7)) },
        ],
        ([, data]) =>
          table(
            ['채널', '광고비', '광고 매출'],
            (data!.channels as Row[]).map((row) => [
              String(row.channel),
              won(Number(row.spend)),
              won(Number(row.revenue)),
            ]),
          ),
      ),
  },
  {
    name: 'shops',
    when: /쇼핑몰 ?(?:목록|리스트)|(?:어떤|무슨|몇) ?(?:개 ?)?쇼핑몰|쇼핑몰이? ?(?:뭐|몇|어떤)|which shops|my shops/,
    acts: ['look'],
    steps: () =>
      one(
        [{ tool: 'list_accessible_shops', input: {} }],
        ([data]) => `볼 수 있는 쇼핑몰: ${(data!.shops as Row[]).map(({ shopName }) => shopName).join(', ')}`,
      ),
  },
  {
    name: 'plan',
    when: /(?:계획|플랜)(?:을|은|도| ?좀)? ?(?:세워|짜|만들)|make (?:me )?a plan/,
    steps: plan,
  },
  {
    name: 'advice',
    when: /(?:뭘|뭐|무엇을|뭐를|무얼|어떤 ?걸|어떤 ?것을) ?(?:하면|해야|하는 ?게|할까|하지|준비|팔면|팔아야|밀면|밀어야|밀까|시작)|추천|조언|아이디어|(?:매출|장사|판매|주문)(?:을|를|이)? ?(?:더 ?)?(?:잘 ?되게|올리려면|늘리려면|올리고 ?싶|늘리고 ?싶|올릴|늘릴|어떻게 ?(?:하면|올리|늘리))|what should|what can i do to|(?:get|find|attract) more|\bideas?\b|recommend|suggest|(?:increase|grow|boost|improve) (?:my |our )?(?:sales|revenue|business)/,
    unless: /보내|쿠폰.*(?:만들|추천)|캠페인 ?(?:추천|문구)|문구|답장|고객.*추천|메뉴|점심|저녁|직원|영화|책|노래/,
    steps: (turn, { isEnglish }) => advise(turn, isEnglish),
  },
  {
    name: 'segments',
    when: /세그먼트|고객군|이탈|뜸해진|휴면 ?고객|단골(?:이|은)? ?(?:고객)?(?:이|은)? ?몇|안 ?(?:오는|온|사는) ?(?:고객|손님)|주문이? ?(?:없는|끊긴) ?(?:고객|손님)|lapsed|churn|segments/,
    unless: /보내|발송|쿠폰|메시지|삭제|지워|넘게|처음/,
    steps: ({ request }) => answerWith([showSegments(request)]),
  },
  {
    name: 'valid coupons',
    when: /(?:지금 ?)?(?:쓸 ?수 ?있는|사용 ?가능한|진행 ?중인|유효한|살아 ?있는|곧 ?끝나는|돌아가는|열려 ?있는|나가 ?있는) ?(?:할인 ?)?쿠폰|쿠폰(?:은|이)? ?(?:지금|현재)? ?(?:목록|리스트|뭐가? ?있|뭐뭐|몇 ?개|종류|언제 ?(?:까지|끝))|(?:active|valid|current) coupons/,
    acts: ['look'],
    unless: /썼|썻|쓰였|쓰인|사용(?:했|됐|된|한)|나갔/,
    steps: () =>
      one([{ tool: 'list_crm_coupons', input: { status: 'active' } }], ([data]) => {
        const rows = rowsOf(data!.coupons)
        const cells = rows.map((row) => [
          String(row.name),
          KINDS[String(row.kind)]!(row),
          won(Number(row.minimumOrder)),
          String(row.endsOn),
        ])
        return `지금 쓸 수 있는 쿠폰은 ${rows.length}개예요.\n\n${table(['쿠폰', '할인', '최소 주문 금액', '마지막 날'], cells)}`
      }),
  },
  {
    name: 'one customer',
    when: /[가-힣]{2,4} ?(?:님|씨|고객님?)(?:이|은|는|의|께서)? .*(?:샀|산 |구매|주문|썼|결제)/,
    acts: ['look'],
    steps({ request }, { clauses }) {
      const name = PERSON.exec(request)?.[1] ?? ''
      // "구매 고객이", "단골 고객이"
      if (isKnown(name)) return []
      const period = periodOf(clauses)
      return one([{ tool: 'search_orders', input: { ...daysOf(period), query: name } }], ([data]) => {
        const rows = rowsOf(data!.orders).filter(({ customer }) => customer === name)
        if (rows.length === 0) return `${period.ko}에 ${name} 님의 주문은 없어요.`
        const cells = rows.slice(-10).map((row) => [String(row.day), String(row.items), won(Number(row.total))])
        return `${period.ko}에 ${name} 님이 주문한 것이에요.\n\n${table(['날짜', '상품', '금액'], cells)}`
      })
    },
  },
  {
    name: 'one order',
    when: /\d{8}-\d{4}/,
    acts: ['look'],
    steps({ request }) {
      const [number = ''] = /\d{8}-\d{4}/.exec(request) ?? []
      const day = `${number.slice(0, 4)}-${number.slice(4, 6)}-${number.slice(6, 8)}`
      return one([{ tool: 'get_order', input: { number, from: day, to: day } }], ([data]) => {
        const { customer, items, total } = data!.order as Row
        return `${number} 주문은 ${customer} 님의 주문이에요.\n\n- 상품: ${items}\n- 금액: ${won(Number(total))}`
      })
    },
  },
  {
    name: 'latest orders',
    when: /주문 ?(?:목록|리스트|내역)|(?:최근|마지막|방금 ?들어온|새로 ?들어온) ?주문|누가 ?주문|주문(?:은|이)? ?누구|(?:latest|recent|new|last) orders?\b|who ordered/,
    acts: ['look'],
    unless: /카페24|취소|환불|비교|왜/,
    steps({ request }, { clauses }) {
      const [period] = clauses.flatMap(({ periods }) => periods)
      const limit = Math.min(10, Number(/(\d+) ?(?:개|건)/.exec(request)?.[1] ?? 10))
      return one([{ tool: 'list_orders', input: daysOf(period ?? lastDays(2)) }], ([data]) => {
        const rows = rowsOf(data!.orders)
        const shown = rows.slice(-limit).toReversed()
        if (shown.length === 0) return '아직 들어온 주문이 없어요.'
        const cells = shown.map((row) => [
          String(row.number),
          String(row.customer),
          String(row.items),
          won(Number(row.total)),
        ])
        return `${period ? `${period.ko} 마지막` : '가장 최근'} 주문 ${shown.length}건이에요.\n\n${table(['주문 번호', '고객', '상품', '금액'], cells)}`
      })
    },
  },
  {
    name: 'groups',
    when: new RegExp(
      `(?:요일|시간대|시간|유입 ?경로|유입|경로|금액대)별|(?<![월화수목금토일])요일|(?:무슨|어느|어떤) ?(?:시간대|경로)|몇 ?시에|${FROM_WHERE.source}`,
    ),
    acts: ['look'],
    unless: /광고|쿠폰|캠페인|문의|고객|상품|왜|비교|때문/,
    steps: byGroup,
  },
  {
    name: 'where is it',
    when: /(?:)/,
    acts: ['guide'],
    steps({ request }) {
      const query = EXPORT.test(request)
        ? 'CSV'
        : (/쿠폰|캠페인|광고|문의|리포트|주문|영상|소재/.exec(request)?.[0] ?? '')
      return [
        { call: [{ tool: 'get_wrenfield_guide', input: { query } }] },
        {
          say({ results }) {
            const found = /\{"success".*\}/.exec(results[0] ?? '')
            if (!found) return '화면 안내를 볼 수 없어요. 렌필드에 로그인되어 있는지 확인해 주세요.'
            const { pages } = JSON.parse(found[0]).data as { pages: Row[] }
            const list = pages.map(({ title, text }) => `- **${title}**: ${text}`).join('\n')
            return query
              ? `이 화면들을 살펴보세요.\n\n${list}`
              : `그 기능은 안내에서 찾지 못했어요. 렌필드에 있는 화면은 이거예요.\n\n${list}`
          },
        },
      ]
    },
  },
]

const LISTS_ONE_WISH = [
  'segment preview',
  'new segment',
  'campaign dry run',
  'read the screen',
  'message creatives',
  'video',
  'advice',
  'plan',
]

/** `unheard`: another wish beside the one that is answered. */
export function specialRequest(turn: Turn, meaning: Meaning): { steps: Step[]; unheard: boolean } | null {
  const text = turn.request.toLowerCase()
  const wishes = meaning.clauses.filter(({ act }) => act !== 'forbid')
  const acts = new Set(wishes.map(({ act }) => act))
  const found = SPECIALS.find(
    ({ when, unless, acts: wanted }) =>
      when.test(text) &&
      !unless?.test(text) &&
      (!wanted || (wanted.some((act) => acts.has(act)) && !(acts.has('change') && !wanted.includes('change')))),
  )
  if (!found || wishes.length === 0) return null
  const hears = ({ written, act }: Clause) => found.when.test(written) && (found.acts?.includes(act) ?? true)
  const isWhole = LISTS_ONE_WISH.includes(found.name) || !wishes.some(hears)
  const unheard = !isWhole && wishes.some((one) => one.topics.length + one.rest.length > 0 && !hears(one))
  const isMixed = acts.has('change') && wishes.filter(({ act }) => act === 'change').length > 1
  if (isMixed && !LISTS_ONE_WISH.includes(found.name)) return null
  // Its figures are an answer only when it has heard every word.
  const isLeftOver = ({ written, telling, rest }: Clause) => {
    const heard = `${found.when.exec(text)?.[0]} ${found.when.exec(written)?.[0]}`
    return [...telling, ...rest].some((word) => !heard.includes(word))
  }
  if (found.acts?.includes('look') && wishes.some((one) => hears(one) && isLeftOver(one))) return null
  const steps = found.steps(turn, meaning)
  return steps.length > 0 ? { steps, unheard } : null
}
