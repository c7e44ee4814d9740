import type { Scenario, Step, Turn } from './scenario.js'
import { answerOf, failed } from './shop-answers.js'

const TITLE = '수분 크림 6초 영상'
const SCENES = [
  { startS: 0, endS: 2, title: '라벨 클로즈업', text: '당기는 피부,\n오늘까지만' },
  { startS: 2, endS: 4, title: '산뜻한 색으로 전환' },
  { startS: 4, endS: 6, title: '제품과 이름', badge: '상품 등장' },
]
const SCORES = [
  { state: 'ok', label: '첫 장면은 클로즈업' },
  { state: 'ok', label: '2초마다 장면 전환' },
  { state: 'check', label: '밝은 단색 배경', note: '옅은 그러데이션' },
]

interface Answer {
  data: { styleId?: number; quoteWon?: number; spendableWon?: number; durationS?: number; images?: string[] }
  job?: { jobId: number; status: string }
}

const call = (tool: string, input: Record<string, unknown> = {}): Step => ({ call: [{ tool, input }] })
const asked = ({ request }: Turn) => ({ explicit_user_request: true, user_request_quote: request })

/** Responds with a sentence and a card made from the last result, or with the error. */
const show = (sentence: string, card: (answer: Answer, turn: Turn) => object): Step => ({
  say(turn) {
    const result = turn.results.at(-1)
    const answer = answerOf<Answer>(result)
    return answer ? `${sentence}\n\n\`\`\`video-card\n${JSON.stringify(card(answer, turn))}\n\`\`\`` : failed(result)
  },
})

const timeline = ({ data }: Answer) => ({
  view: 'timeline',
  title: TITLE,
  aspectRatio: '9:16',
  durationS: data.durationS,
  quoteWon: data.quoteWon,
  balanceWon: data.spendableWon,
  scenes: SCENES.map((scene, index) => ({ ...scene, image: data.images?.[index] })),
  criteria: { matched: 6, total: 7, note: '배경 음악은 아직 정하지 않았어요' },
})

const MOST_LOOKS = 8

/** Orders the video, and looks at its job until it is done. */
function generate(turn: Turn): Step[] {
  const job = answerOf<Answer>(turn.results[0])?.job
  const start = [
    call('generate_video', { title: TITLE, ...asked(turn) }),
    show('영상을 만들기 시작했어요.', (answer) => ({ view: 'job', ...answer.job })),
  ]
  if (!job) return start
  const running = turn.results.slice(1).filter((result) => /"status":\s*"(?:QUEUED|RUNNING)"/.test(result)).length
  const looks = Array.from({ length: Math.min(running + 1, MOST_LOOKS) }, (): Step[] => [
    { wait: 2_500 },
    call('get_video_job', { job_id: job.jobId }),
  ])
  return [
    ...start,
    ...looks.flat(),
    answerOf<Answer>(turn.results.at(-1))?.job?.status === 'DONE'
      ? show('완성된 영상을 스타일 기준과 맞춰 봤어요.', ({ job: done }) => ({
          view: 'job',
          ...done,
          criteria: SCORES,
        }))
      : show('영상을 아직 만들고 있어요.', ({ job: open }) => ({ view: 'job', ...open })),
  ]
}

/** Whatever is ordered, the sample's studio delivers one video, so the answer names it. */
export const defineStyle = (): Step[] => [
  call('define_video_style'),
  show(`샘플에서는 '${TITLE}' 하나를 만들어 볼 수 있어요. 먼저 어떤 느낌으로 만들지 정해요.`, ({ data }) => ({
    view: 'style',
    ...data,
  })),
]

/** A product video from its style to the finished job; the cards' buttons lead from each step to the next. */
export const VIDEO_SCENARIOS: Scenario[] = [
  { name: 'video generation', when: /^이대로 영상 만들어 ?줘\.?$/, steps: generate },
  {
    name: 'video timeline',
    when: /^스타일 \d+번으로 영상 만들어 ?줘\.?$/,
    steps: [call('estimate_video_cost'), show('이렇게 세 장면으로 만들까요?', timeline)],
  },
  {
    name: 'video changes',
    when: /^장면을 고치고 싶어|^(?:작업 \d+번 )?영상을 고쳐서 다시/,
    steps: [
      {
        say: '샘플 영상은 장면이 정해져 있어서 고칠 수 없어요. 바뀐 것은 없어요. 그대로 만들려면 "이대로 영상 만들어 줘."라고 해 주세요.',
      },
    ],
  },
  {
    name: 'video style saving',
    when: /^이 스타일 저장해 ?줘\.?$/,
    steps: (turn) => [
      call('define_video_style'),
      call('save_video_style', asked(turn)),
      show('스타일을 저장했어요.', ({ data }, now) => ({
        view: 'style',
        ...answerOf<Answer>(now.results[0])?.data,
        ...data,
      })),
    ],
  },
  {
    name: 'video top-up',
    when: /^타른캐시 충전/,
    steps: [{ say: '샘플 쇼핑몰에서는 충전할 수 없어요. 앱을 다시 시작하면 처음 금액으로 돌아가요.' }],
  },
  {
    name: 'video upload',
    when: /영상을 메타 광고에 올려 ?줘\.?$/,
    steps: [{ say: '샘플 쇼핑몰에서는 광고를 실제로 올리지 않아요. 영상은 카드의 내려받기로 저장할 수 있어요.' }],
  },
]
