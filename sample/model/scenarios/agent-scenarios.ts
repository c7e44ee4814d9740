import { isEnglish } from '../language/understand.js'
import { canAsk } from './advice.js'
import type { Finish, Scenario, Turn } from './scenario.js'

const lastResult = ({ results }: Turn) => results.at(-1)?.trim() ?? ''

const LONG_PARAGRAPH =
  '이번 주에는 재방문 고객의 주문이 꾸준히 늘었어요. 특히 주말 저녁에 쿠폰을 쓴 주문이 많았고, 모바일에서 들어온 고객이 전체의 칠 할을 넘었어요.'

/**
 * Turns that show what an agent does by itself: answers, its own tools, questions and failures. Each has one exact
 * sentence, which nobody writes to a shop assistant.
 */
export const AGENT_SCENARIOS: Scenario[] = [
  {
    name: 'long answer',
    when: /^긴 답(?: \d+)?$/,
    steps: ({ request }) => {
      const length = Number(/긴 답\s*(\d+)/.exec(request)?.[1] ?? 2000)
      const text = Array.from(
        { length: Math.ceil(length / (LONG_PARAGRAPH.length + 12)) },
        (_, index) => `${index + 1}. ${LONG_PARAGRAPH}\n\n`,
      )
      return [{ say: text.join('').slice(0, length), by: 40 }]
    },
  },
  {
    name: 'pieces',
    when: /^(?:천천히 )?조각 \d+(?: \(.*\))?$/,
    steps: ({ request }) => [
      {
        say: '조각을 '.repeat(Number(/\d+/.exec(request)![0])),
        by: 4,
        ...(request.includes('천천히') && { every: 20 }),
      },
    ],
  },
  {
    name: 'slow answer',
    when: /^천천히 쓰는 답$/,
    steps: [{ say: `${LONG_PARAGRAPH} ${LONG_PARAGRAPH} ${LONG_PARAGRAPH}`, every: 60, by: 4 }],
  },
  {
    name: 'markdown',
    when: /^마크다운 견본$/,
    steps: [
      {
        say: '## 이번 주 요약\n\n| 캠페인 | 발송 | 주문 |\n|---|---:|---:|\n| 재구매 알림 | 1,240 | 86 |\n| 첫 구매 쿠폰 | 530 | 41 |\n\n- **재구매 알림**이 가장 좋았어요.\n- `첫 구매 쿠폰`은 금요일에 몰렸어요.\n\n```ts\nconst rate = 86 / 1240\n```\n\n> 다음 주에는 수요일 발송을 시험해 보세요.',
        every: 5,
      },
    ],
  },
  {
    name: 'thought',
    when: /^생각하고 쓰는 답$/,
    steps: [
      { think: '어떤 자료가 필요한지 먼저 따져 본다. 쿠폰 사용률부터 보자.', every: 10 },
      { say: '살펴봤어요. 쿠폰 사용률이 가장 큰 이유예요.' },
    ],
  },
  {
    name: 'shell command',
    when: /^명령(?:을 실행해 줘| 실행)$/,
    steps: [
      { say: '명령을 실행해 볼게요.' },
      { call: [{ shell: 'echo 안녕 > greeting.txt && cat greeting.txt', outside: '인사말을 파일에 적어도 될까요?' }] },
      { say: (turn) => `명령이 끝났어요. 결과: ${lastResult(turn).includes('안녕') ? '안녕' : '허용되지 않았어요'}` },
    ],
  },
  {
    name: 'environment',
    when: /^환경 변수를 보여 줘$/,
    steps: [{ call: [{ shell: 'env' }] }, { say: '환경 변수를 봤어요.' }],
  },
  {
    name: 'tools in a row',
    when: /^명령을 차례로 실행$/,
    steps: [
      { call: [{ shell: 'echo 하나' }] },
      { say: '첫째를 마쳤어요. ' },
      { call: [{ shell: 'echo 둘' }] },
      { say: '둘 다 마쳤어요.' },
    ],
  },
  {
    name: 'tools side by side',
    when: /^명령을 한꺼번에 실행$/,
    steps: [{ call: [{ shell: 'echo 하나' }, { shell: 'echo 둘' }, { shell: 'echo 셋' }] }, { say: '셋 다 마쳤어요.' }],
  },
  {
    name: 'file edits',
    when: /^파일을 만들고 고쳐 줘$/,
    steps: [
      { call: [{ write: 'notes.md', content: '# 메모\n할 일: 쿠폰 확인\n' }] },
      { call: [{ read: 'notes.md' }] },
      { call: [{ edit: 'notes.md', from: '할 일: 쿠폰 확인', to: '한 일: 쿠폰 확인' }] },
      { say: '`notes.md`를 만들고 고쳤어요.' },
    ],
  },
  {
    name: 'question',
    when: /^질문 카드 견본$/,
    steps: (turn) => {
      if (!canAsk(turn)) return [{ say: '여기서는 질문 카드를 띄울 수 없어요. 이번 주로 볼게요.' }]
      return [
        {
          call: [
            {
              ask: [
                {
                  header: '기간',
                  question: '어느 기간을 볼까요?',
                  options: [
                    { label: '이번 주', description: '월요일부터 오늘까지' },
                    { label: '지난달', description: '한 달 전체' },
                  ],
                },
              ],
            },
          ],
        },
        {
          say: (answered) =>
            /이번 주|지난달/.test(lastResult(answered))
              ? `${/지난달/.test(lastResult(answered)) ? '지난달' : '이번 주'} 기준으로 볼게요.`
              : '답을 받지 못해서 이번 주로 볼게요.',
        },
      ]
    },
  },
  {
    name: 'to-do list',
    when: /^작업 목록 견본$/,
    steps: [
      {
        call: [
          {
            todo: [
              { content: '쿠폰 확인', status: 'completed' },
              { content: '문구 쓰기', status: 'in_progress' },
              { content: '발송 예약', status: 'pending' },
            ],
          },
        ],
      },
      { say: '할 일을 정리했어요.' },
    ],
  },
  {
    name: 'subagent',
    when: /^하위 에이전트 견본$/,
    steps: ({ tools }) => [
      { call: [{ delegate: '리뷰 조사', prompt: '최근 리뷰를 읽고 한 줄로 알려줘' }] },
      // Codex runs its subagents in parallel.
      ...(tools.includes('wait_agent') ? [{ call: [{ tool: 'wait_agent', input: {} }] }] : []),
      { say: '조사를 맡겨서 결과를 받았어요.' },
    ],
  },
  {
    name: 'full conversation',
    when: /^대화 채우기$/,
    steps: [{ say: '대화가 꽉 찼어요. 쿠폰을 만들까요?' }, { fills: true }],
  },
  {
    name: 'conversation that gets full in the middle of a turn',
    when: /^일하면서 대화 채우기$/,
    steps: [
      { say: '첫째를 할게요.' },
      { fills: true },
      { call: [{ shell: 'echo 하나' }] },
      { say: '둘째를 할게요.' },
      { call: [{ shell: 'echo 둘' }] },
      { say: '둘 다 마쳤어요.' },
    ],
  },
  { name: 'usage limit', when: /^한도 초과$/, steps: [{ fail: 'usage-limit' }] },
  { name: 'authentication error', when: /^로그인 오류$/, steps: [{ fail: 'authentication' }] },
  { name: 'rejected request', when: /^거절되는 요청$/, steps: [{ fail: 'rejected' }] },
  { name: 'error of the service', when: /^서비스 장애$/, steps: [{ fail: 'server-error' }] },
  { name: 'plan without the agent', when: /^요금제에 없는 에이전트$/, steps: [{ fail: 'no-plan' }] },
  { name: 'refusal of the safeguards', when: /^안전 정책에 걸리는 요청$/, steps: [{ fail: 'safeguards' }] },
  { name: 'request with too many bytes', when: /^너무 큰 요청$/, steps: [{ fail: 'too-large' }] },
  { name: 'request with too much text', when: /^너무 긴 요청$/, steps: [{ fail: 'too-long' }] },
  { name: 'disabled model', when: /^꺼진 모델$/, steps: [{ fail: 'disabled-model' }] },
  {
    name: 'dropped connection',
    when: /^연결 끊어 줘$/,
    steps: [{ say: '여기까지 쓰다가' }, { wait: 50 }, { drop: true }],
  },
  {
    name: 'connection dropped once',
    when: /^한 번 끊어 줘$/,
    steps: (_, tries) =>
      tries ? [{ say: '이번 주 매출은 100만 원이에요.' }] : [{ say: '이번 주 매출은 ' }, { wait: 50 }, { drop: true }],
  },
  {
    name: 'connection dropped during a call',
    when: /^일하다가 끊어 줘$/,
    steps: [{ call: [{ shell: 'echo 한 번 >> done.txt' }], drop: 1_000 }, { say: '다 했어요.' }],
  },
  {
    name: 'answer without its end',
    when: /^끝이 없는 답 (length|filter|unknown|missing)$/,
    steps: ({ request }) => [
      { say: '이번 주 매출은 100만 원이고, 지난주보다' },
      { finish: request.split(' ').at(-1) as Finish },
    ],
  },
  {
    name: 'no word after a result',
    when: /^말없이 끝내 줘$/,
    steps: [{ say: '확인해 볼게요.' }, { call: [{ shell: 'echo 하나' }] }],
  },
  { name: 'no answer', when: /^대답하지 마$/, steps: [{ hang: true }] },
  {
    name: 'half an answer',
    // Also with a dictation behind it.
    when: /^쓰다가 멈춰/,
    steps: [{ say: '여기까지 쓰고 멈췄어요.' }, { hang: true }],
  },
  {
    name: 'memory',
    when: /(?:아까|방금|전에|조금 전에?) ?(?:내가 ?)?(?:뭐라고|무슨 말|뭘? ?(?:물어|말|부탁)|뭐 ?(?:물어|말|부탁))|what did i (?:just )?(?:say|ask)/i,
    steps: [
      {
        say({ request, history }) {
          const last = history.at(-1)?.request
          if (isEnglish(request)) return last ? `You said "${last}".` : "We haven't talked yet."
          return last ? `아까 "${last}"라고 하셨어요.` : '아직 나눈 이야기가 없어요.'
        },
      },
    ],
  },
]
