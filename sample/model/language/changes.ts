/** Verbs of requests that change something: their stems, and how the answer names them. */
const KOREAN: [name: ChangeName, stems: string, ko: string][] = [
  ['make', '만들 맹글 맨들 만드 만든 생성 제작 기획 파줘', '만드는 일'],
  ['stop', '멈추 멈춰 멈출 멈춤 멈처 중지 중단 정지 스톱 스탑', '멈추는 일'],
  ['cancel', '취소 철회 되돌 되돌려 복구 원래대로', '취소하는 일'],
  ['delete', '삭제 지우 지워 지울 없애 없앨 제거', '지우는 일'],
  ['reply', '답장 답변 답해 회신 답글 대답', '답하는 일'],
  ['send', '보내 보낼 보낸 발송 전송 쏴 쏘 뿌려 뿌리 돌려 전달 발급 지급', '보내는 일'],
  ['write', '써줘 써주 써봐 써달 써 적어 작성', '써 드리는 일'],
  ['switch', '꺼 끄 끌 켜 켤', '켜고 끄는 일'],
  [
    'change',
    '바꾸 바꿔 바꿀 변경 수정 고치 고쳐 고칠 조정 교체 갱신 올려 올리 올릴 인상 늘려 늘리 늘릴 높여 높이 키워 내려 내리 내릴 인하 낮춰 낮추 낮출 줄여 줄이 줄일 깎 맞춰 연장 늦춰 미뤄 당겨',
    '바꾸는 일',
  ],
  ['upload', '업로드 등록 게시 공지 올려줘', '올리는 일'],
  ['fill', '채워 채우 채울 입력 작성해', '채우는 일'],
  [
    'other',
    '환불 반품 교환 결제 입금 송금 발주 입고 출고 추가 연결 연동 붙여 붙이 걸어 설정 적용 저장 예약 승인 차단 숨겨 숨기 초대 신청 다운로드 내려받 인쇄 출력 복사 옮겨 옮기 전화 해지 재개 시작 열어 닫아 꾸며 번역 할인해 충전 적립 처리 주문해 사줘 세워 짜줘 준비 발행 빼줘 빼 넣어 넣 불러 잡아 깔아 맡겨 돌려줘 켜줘 그만 해결 실행 살려 살리 되살 제안 신고 포장 배정 로그아웃 로그인',
    '그렇게 하는 일',
  ],
]
/**
 * Keys are base forms in lower case, since englishChange looks a word up exactly as it gets it.
 */
const ENGLISH: Record<string, ChangeName> = {
  make: 'make',
  create: 'make',
  generate: 'make',
  build: 'make',
  design: 'make',
  stop: 'stop',
  pause: 'stop',
  halt: 'stop',
  end: 'stop',
  cancel: 'cancel',
  undo: 'cancel',
  revert: 'cancel',
  delete: 'delete',
  remove: 'delete',
  erase: 'delete',
  reply: 'reply',
  respond: 'reply',
  answer: 'reply',
  write: 'write',
  draft: 'write',
  send: 'send',
  email: 'send',
  text: 'send',
  message: 'send',
  issue: 'send',
  turn: 'switch',
  switch: 'switch',
  change: 'change',
  update: 'change',
  edit: 'change',
  raise: 'change',
  increase: 'change',
  lower: 'change',
  reduce: 'change',
  cut: 'change',
  extend: 'change',
  upload: 'upload',
  post: 'upload',
  publish: 'upload',
  fill: 'fill',
}
const OTHER_ENGLISH =
  'set schedule refund apply connect link order buy call block approve ship add launch start resume kill close open give ban restock translate print download save invite'.split(
    ' ',
  )

export type ChangeName =
  'make' | 'stop' | 'cancel' | 'delete' | 'reply' | 'send' | 'write' | 'switch' | 'change' | 'upload' | 'fill' | 'other'

/**
 * Taken from the table above, so a new ChangeName needs a row there; the cast would hide a missing
 * one.
 */
export const CHANGE_NAMES = Object.fromEntries(KOREAN.map(([name, , ko]) => [name, ko])) as Record<ChangeName, string>

/**
 * Longer stems come first because changeIn takes the first hit: "올려줘" has to be found as an upload
 * before "올려" makes it a change. Stems of equal length keep the order of the table.
 */
const STEMS = KOREAN.flatMap(([name, stems]) => stems.split(' ').map((stem) => ({ name, stem }))).sort(
  (one, other) => other.stem.length - one.stem.length,
)

/** The change that a Korean word names, at its beginning or after a noun that is written together with it. */
export function changeIn(word: string): { name: ChangeName; at: number } | null {
  // The order of the stems decides, not their place in the word, so a longer stem further back
  // wins over a shorter one at the beginning.
  for (const { name, stem } of STEMS) {
    // A single syllable is a verb only where a word begins.
    const at = stem.length > 1 ? word.indexOf(stem) : word.startsWith(stem) ? 0 : -1
    // The position tells how much of the word is the noun before the verb: "가격변경" gives change at
    // 2, while 0 means that the word begins with the stem.
    if (at >= 0) return { name, at }
  }
  return null
}

/**
 * The specific names go first, and the remaining verbs share one: "send" is send, "refund" is
 * other, and "sending" gives null.
 */
export const englishChange = (word: string): ChangeName | null =>
  ENGLISH[word] ?? (OTHER_ENGLISH.includes(word) ? 'other' : null)
