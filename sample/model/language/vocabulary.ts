import { damsol } from '../../shop/data/damsol.js'
import { saebomgyeol } from '../../shop/data/saebomgyeol.js'
import { changeIn } from './changes.js'

// The words that the sample model knows. Anything else in a request is a reason to decline it.

const list = (words: string) => words.trim().split(/\s+/)

/** What a question can be about. Several words of one line mean the same. */
export const TOPIC_WORDS = {
  sales: list(
    '매출 매출액 매상 장사 실적 수익 판매액 판매금액 벌이 벌었 객단가 sales revenue business turnover earnings income',
  ),
  orders: list('주문 주문량 주문건 order orders'),
  products: list(
    '상품 제품 물건 품목 아이템 판매량 베스트셀러 효자상품 product products item items seller sellers bestseller bestsellers selling sold sell sells',
  ),
  customers: list('고객 고객님 손님 단골 회원 구매자 customer customers buyer buyers shopper shoppers client clients'),
  coupons: list('쿠폰 할인쿠폰 할인권 coupon coupons voucher vouchers'),
  ads: list(
    '광고 광고비 메타 인스타 인스타그램 페이스북 페북 roas 로아스 ad ads advert adverts advertising meta facebook instagram',
  ),
  campaigns: list('캠페인 알림톡 문자 메시지 예약메시지 campaign campaigns'),
  inquiries: list('문의 문의글 질문 미답변 inquiry inquiries enquiry enquiries questions messages unanswered replies'),
  todo: list('챙길일 할일 급한일 todo todos to-do to-dos attention urgent'),
  segments: list('세그먼트 고객군 이탈 이탈위험 뜸해진 segment segments'),
  shops: list('쇼핑몰 shops stores'),
} as const
export type TopicName = keyof typeof TOPIC_WORDS

/** Nouns and adverbs that leave the meaning of a question as it is. */
const PLAIN_WORDS = list(`
  이 그 저 이거 그거 저거 이것 그것 이건 그건 이게 그게 여기 거기 우리 저희 제 내 나 저 우리가게 가게 샵 스토어 몰 새봄결 담솔리빙 담솔
  사장님 대표님 혹시 그냥 일단 잠깐 잠깐만 잠시만 우선 먼저 좀 조금 쫌 한번 한번만 번 다시 또 더 진짜 정말 너무 아주 되게 완전 엄청 많이 자세히 자세하게
  자세한 간단히 간단하게 짧게 빨리 빠르게 천천히 얼른 어서 지금 지금까지 현재 요즘 요새 최근 당장 바로 얼마 얼마나 몇 몇개 무슨 뭐 뭔 뭘 뭐가 뭐야
  뭐지 뭐였지 뭐임 무엇 무엇이 어느 어떤 누구 누가 언제 왜 하나 하나씩 둘 셋 모두 전부 싹 다 전체 전체적으로 전반적으로 총 총합 합계 합 평균 현황
  상황 상태 성과 효과 성적 결과 추이 흐름 추세 변화 변동 차이 증감 순위 랭킹 순 순서 순서대로 순으로 목록 리스트 표 표로 그래프 차트 도표 통계 수치
  숫자 데이터 자료 정보 내용 내역 금액 건수 개수 갯수 수량 수 액 정도 쯤 쪽 편 기준 중 것 거 꺼 때 일 분 건 개 명 장 원 곳 가지 위 제일 가장 젤 최고 최저 베스트 워스트
  톱 탑 상위 하위 인기 인기순 잘 별로 그럼 그러면 그리고 근데 그런데 그래서 아 어 음 저기 저기요 야 이제 아직 아직도 벌써 방금 아까 같이 함께 한눈에
  네 예 응 안녕 안녕하세요 안녕하십니까 하이 ㅎㅇ 고마워 고마워요 고맙습니다 감사 감사해요 감사합니다 죄송 미안 부탁 부탁해 부탁해요 부탁드려요 부탁드립니다
  제발 플리즈 오케이 보고서 리포트 레포트 요약 정리 비교 분석 확인 체크 파악 대비 이전기간 전체기간 기간 동안 그래 아니 아니요 음음 헐 오 와 아하
  사용 이용 쓰임 판매 구매 주간 월간 일간 하루 날짜 요일 시간대 유입경로 별 원인 이유 때문 문제 도대체 대체 갑자기 계속 자꾸 점점 확 팍 뚝 좋은 나쁜 수준 느낌 감
  덜 이렇게 그렇게 저렇게 이리 그리 저리 사람 사람들 걔 걔네 얘 얘네 효율 반응 다들 전반 말이야 말이에요 말이죠 명단 나머지 그대로 사장 사장인데 시작 가지고 갖고 손볼 손봐야 비용 구매당 단계 팀 공유 공유할 할인 가지 대신 관련 관해 대해 대해서 대한 관한 보통 대충 대략 솔직히 근황 소식 나름 정말로 진짜로 오늘자 미답변 대기 중인 새 새로 진행 진행중인 유효한 살아있는
`)
const PLAIN_ENGLISH = list(`
  a an the my our your me us i we you it its is are was were be been am do does did have has had can could would will shall should may
  please pls plz just now right currently so and or but of in on at for to from with by about as than then there that this these those what whats
  what's which who who's how how's hows many much show tell give list see view check look find get got let know want wanna need any all some total
  overall average per each every most best top least worst biggest highest lowest good bad well doing going performing performance perform status overview
  summary report reports numbers figures data info trend trends graph chart table results stats more one ones shop store things hi hey hello ok okay thanks
  thank again up pick like compare compared versus vs why drop dropped dropping fall falling fell down rise rising rose grow grew change changed changes lower higher
  lately recently use used usage uses result spend spending spent discount discounts open customer's i'd what're were hows'it update quick quickly us' make made
  money bought buy buys ordered sir today's week's works work when next go goes too expensive him her them people everyone last still waiting answer answered period sample rn lol btw tho u ur r im gonna lemme gimme thx asap tbh whos hes my' really actually kinda anything something everything pretty quite me'
`)

/** What follows a noun, or another particle. */
const PARTICLES = list(`
  은 는 이 가 을 를 의 에 엔 에서 에게 한테 께 께서 으로 로 와 과 랑 이랑 하고 도 만 까지 부터 보다 처럼 마다 별 별로 들 님 씨 요 이요 야 이야 이에요 예요 에요 인데 인데요
  인가 인가요 이고 나 이나 든 쯤 정도 대비 중 중에 중에서 동안 간 안에 내 네 이네 네요 이네요 죠 이죠 지 이지 니 냐 임 입니다 인지 라 이라 라고 이라고 당 째 치 꺼 거 것 건 게 량 액 수 순 별은
  하면 였지 였어 였어요 였죠 였나 였나요 였는지 였더라 이었지 이었어 일까 일까요 이려나 인지요 이냐 이더라 이라도 라도 인거 인걸 이라면 들한테 들이랑 들에게 들의 들도
  인가여 여 용 이용 염 좀 는요 은요 는여 이랑요 랑요 현황 상황 목록 내역 순위 현황은 뭐 얼마 몇 있어 있나 있냐 있니 있음 있는 있지
`)

/** Stems of verbs that look, ask or describe. */
const PLAIN_STEMS = list(`
  떨어진 떨어지 달라진 달라지 나아진 좋아진 좋아지 나빠진 많아진 많아지 적어진 보여 보이 보자 봐 봤 볼 본 보 뵈 알려 알아 알고 알 말해 말씀 얘기 이야기 정리 요약 뽑 비교 분석 확인 체크 설명 살펴 추려 계산 조회 읽 궁금 어때 어떄 어떻 어떤 어떠 어땠 어떨 어뗘 어떰
  좋 나쁘 나빴 나빠 안좋 많 적 높 낮 크 큰 작 떨어 떨 올랐 오른 오르 올라 늘 늘었 늘어 줄었 줄어 줄 내렸 빠졌 빠진 변했 변화 달라 달랐 차이 나왔 나온 나오 나와 나가 나갔 나간 들어왔 들어온 들어와 들어오
  있 없 되 됐 돼 된 될 됨 하 했 한 할 해 함 합 팔 팔리 팔린 팔려 팔렸 팔았 팔고 샀 산 사는 사 구매 쓰 썼 쓴 쓰인 쓰고 사용 이용 왔 온 오 남긴 받 벌 벌었 걸 가르쳐 갈켜 뽑아 줘 주 줄래 싶
  나아지 나아졌 나아진 나아 기다리 밀린 밀려 밀렸 쌓인 쌓여 그려 골라 고르 찾 추천 그래 이래 저래 왜그래 심하 심각 큰일 걱정 덜팔 저조 부진 앞섰 이상 맞 돌아가 돌고 잘나가 잘되 끝나 곧 먹히 먹혔 통했 통한 좋았 달린 진행 챙겨 챙기 챙길 점검 말하 들려 들어 짚어 떼 뽑
`)
const TAIL = new Set(
  '어아여었았였는은을던고면지나니냐네군구거든습니다요죠까가데서야이대래게기음셔시세신실겠있도라려보봐주줘줄달쥬죵염용욤렴했한할해쓰으며된될돼됐진중해줭잖자죠주셈삼까용셨었더졌져',
)

/** The shops' products, by the words of their names. */
export const PRODUCT_WORDS = new Set(
  [saebomgyeol, damsol].flatMap(({ products }) =>
    products.flatMap(({ name }) => name.split(' ').filter((word) => /^[가-힣]{2,}$/.test(word) && word !== '세트')),
  ),
)

const topicWords = Object.values(TOPIC_WORDS).flat()
const NOUNS = new Set([...PLAIN_WORDS, ...topicWords])
const STEMS = new Set(PLAIN_STEMS)
const SUFFIXES = new Set(PARTICLES)
const ENGLISH = new Set([...PLAIN_ENGLISH, ...topicWords])
const LONGEST = 7

/** Whether a Korean word consists of known nouns with their particles and of conjugated verbs. */
function isKnownKorean(word: string) {
  // By place in the word: what has ended there.
  const ends = new Map<number, Set<'start' | 'noun' | 'verb'>>([[0, new Set(['start'])]])
  const reach = (place: number, kind: 'noun' | 'verb') => ends.set(place, (ends.get(place) ?? new Set()).add(kind))
  for (let at = 0; at < word.length; at++) {
    const kinds = ends.get(at)
    if (!kinds) continue
    if (kinds.has('verb') && TAIL.has(word[at]!)) reach(at + 1, 'verb')
    for (let length = 1; length <= LONGEST && at + length <= word.length; length++) {
      const piece = word.slice(at, at + length)
      // Single syllables within a word would explain nearly everything.
      const mayBegin = at === 0 || length > 1
      if (mayBegin && NOUNS.has(piece)) reach(at + length, 'noun')
      if (mayBegin && STEMS.has(piece)) reach(at + length, 'verb')
      if (at > 0 && SUFFIXES.has(piece)) reach(at + length, 'noun')
    }
  }
  return ends.has(word.length)
}

/** Known words that narrow or turn a question: an answer that doesn't use them is one to another question. */
export const TELLING =
  /\S+ ?(?:빼고|빼구|뺀|제외하고|제외한)(?![가-힣])|except .+|(?<![가-힣])(?:새(?:로운?)? ?[가-힣]+|(?:다시|또) ?(?:산|사는|사간|샀|온|오는|왔|구매|주문한|찾)[가-힣]*|하루에|하루 ?평균|평균|순 ?(?:수익|이익|매출)|요일|시간대|유입경로|추천|(?:(?:어떤|어느|무슨) ?[가-힣]+ )?(?:좋|나)을(?:지|까))|\baverage/g
/** Words that belong to a topic, and ask for something of their own where none is named. */
export const TELLING_ALONE = /몇 ?(?:개|명|장)|사람|할인|비용|사용|이용|discounts?/g

const FIGURE = /^(?:top|톱|탑|상위|하위)?\d{1,2}(?:개|건|명|위|등|가지|번|번째)?(만|씩|까지|로|으로|의)?$/

export const isKnown = (word: string) => FIGURE.test(word) || (!/\d/.test(word) && isKnownText(word))

const isKnownText = (word: string) =>
  word.split(/([a-z][a-z'-]*|[^a-z가-힣]+)/).every((part, index) => {
    if (/[가-힣]/.test(part)) return isKnownKorean(part) || (index > 0 && SUFFIXES.has(part))
    return !/[a-z]/.test(part) || ENGLISH.has(part)
  })

/** What follows the particles at the beginning: "는얼마", where something else stood before; null if it isn't known. */
export function afterParticles(text: string): string | null {
  if (text === '' || isKnown(text) || changeIn(text)) return text
  for (let at = 1; at <= text.length; at++) {
    const rest = SUFFIXES.has(text.slice(0, at)) ? afterParticles(text.slice(at)) : null
    if (rest !== null) return rest
  }
  return null
}

const ENDING =
  /(?:님|씨)?(?:은|는|이|가|을|를|의|에|에서|에게|한테|께|으로|로|와|과|랑|이랑|하고|도|만|까지|부터|보다|별|별로|들|님|씨|이요|요|야|이야|은요|는요|님의|님이|님은|님께|님한테)?$/

/** A word without the particle at its end. */
export const bare = (word: string) => {
  const found = word.replace(ENDING, '')
  return found.length > 1 ? found : word
}

/** Separates a topic from what is written together with it: "배송문의". */
export function parted(word: string): string[] {
  if (isKnown(word) || changeIn(word)) return [word]
  for (const whole of [word, bare(word)]) {
    const topic = topicWords.find((one) => one.length > 1 && whole.length > one.length && whole.endsWith(one))
    if (topic) return [whole.slice(0, -topic.length), topic]
  }
  return [word]
}

/** Words that are corrected when one letter is wrong. */
const CORRECTED = list(
  '매출 쿠폰 캠페인 광고 주문 상품 고객 문의 알려줘 보여줘 만들어줘 멈춰줘 sales coupon coupons campaign campaigns customer customers product products orders inquiries revenue discount create',
)

/** Whether one letter was changed, added, left out or swapped with its neighbour. Korean syllables count by letters. */
function isOneSlip(written: string, meant: string) {
  const [a, b] = [written.normalize('NFD'), meant.normalize('NFD')]
  if (a === b || Math.abs(a.length - b.length) > 1) return false
  let start = 0
  while (start < a.length && a[start] === b[start]) start++
  const [restA, restB] = [a.slice(start), b.slice(start)]
  return (
    restA.slice(1) === restB.slice(1) ||
    restA.slice(1) === restB ||
    restA === restB.slice(1) ||
    (restA.slice(2) === restB.slice(2) && restA[0] === restB[1] && restA[1] === restB[0])
  )
}

const [FIRST_SYLLABLE, FINALS, FINAL_S] = [0xac00, 28, 19]
/** "썻어", "팔렷나" as they are meant: the syllable with two ㅅ follows in the alphabet. */
const withDoubleS = (word: string) =>
  word.replace(/[가-힣](?=[가-힣])/g, (syllable) => {
    const code = syllable.charCodeAt(0)
    return (code - FIRST_SYLLABLE) % FINALS === FINAL_S ? String.fromCharCode(code + 1) : syllable
  })

/** Corrects a slip of the pen in the words that matter most. */
export function corrected(word: string) {
  if (isKnown(word) || changeIn(word) || PRODUCT_WORDS.has(bare(word))) return word
  const past = withDoubleS(word)
  if (past !== word && isKnown(past)) return past
  for (const meant of CORRECTED) {
    for (const length of [meant.length, meant.length - 1, meant.length + 1]) {
      const [beginning, end] = [word.slice(0, length), word.slice(length)]
      const isLatin = /[a-z]/.test(meant)
      if (isLatin ? end !== '' || meant.length < 5 : length !== meant.length) continue
      if (isOneSlip(beginning, meant) && isKnown(meant + end)) return meant + end
    }
  }
  return word
}
