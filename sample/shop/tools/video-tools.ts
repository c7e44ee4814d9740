/*
 * Simulates a video studio with a balance, saved styles and jobs, kept in memory for each shop.
 * generate_video checks the balance and records a job; get_video_job, asked again later, completes
 * it. No timer runs, so a job becomes done, is charged and reaches the asset library only when
 * someone asks for it after the waiting time. Both tools answer through answerJob.
 */
import { readVideo, SCENE_URLS, VIDEO_URL } from '../../video/video-files.js'
import type { ShopData } from '../data/shops.js'
import { found, refuse, type ShopTool } from './tool.js'

/**
 * The balance must cover this quote before a job starts, but the lower charged amount is what a
 * finished job deducts.
 */
const QUOTE_WON = 6_761
const CHARGED_WON = 6_540
const DURATION_S = 6
const EXPECTED_S = 8
/**
 * Shorter than the expected duration the job reports, so a job can be done before its announced 8
 * seconds are over.
 */
const READY_AFTER_MS = 5_000

/**
 * A job's id is its position in jobs plus one, so entries must not be removed or reordered.
 */
interface Studio {
  balanceWon: number
  styles: number
  jobs: { title: string; startedAt: number; isDone: boolean }[]
}

/**
 * Keyed by the shop object itself: a studio lasts as long as that object, and another object for
 * the same shop would start with a fresh balance.
 */
const studios = new WeakMap<ShopData, Studio>()
function studioOf(shop: ShopData) {
  const studio = studios.get(shop) ?? { balanceWon: 20_000, styles: 0, jobs: [] }
  studios.set(shop, studio)
  return studio
}

/** The app reads a job's state from a field next to `data`, as the real server sends it. */
function answerJob({ jobs, balanceWon }: Studio, jobId: number, now: number) {
  // Job 1 is jobs[0]; an id outside the list gives undefined, which found turns into a refusal.
  const { title, startedAt, isDone } = found(jobs[jobId - 1], '영상 작업을')
  const job = {
    jobId,
    title,
    status: isDone ? 'DONE' : 'RUNNING',
    quoteWon: QUOTE_WON,
    elapsedS: Math.round((now - startedAt) / 1000),
    expectedS: EXPECTED_S,
    model: '샘플 영상 모델',
    durationS: DURATION_S,
    resolution: '360p',
    aspectRatio: '9:16',
    generateAudio: true,
    scenes: SCENE_URLS,
    ...(isDone && { chargedWon: CHARGED_WON, videoUrl: VIDEO_URL, balanceWon }),
  }
  return { message: isDone ? '영상이 완성됐어요.' : '영상을 만들고 있어요.', data: { jobId }, extraContent: { job } }
}

const category = '영상'
const QUOTE = { user_request_quote: { type: 'string', description: '고객이 요청한 말 그대로' } }

/** Whatever is ordered, the sample's studio delivers the same short video. */
export const VIDEO_TOOLS: ShopTool[] = [
  {
    category,
    scope: 'shop:write',
    name: 'define_video_style',
    title: '영상 스타일 뽑기',
    description: '참고 영상에서 영상 스타일과 그 기준을 뽑습니다.',
    run: () => ({
      message: '참고 영상 4개에서 스타일을 뽑았어요.',
      data: {
        name: '가까이 보는 제품 컷',
        summary: '첫 2초에 제품을 크게 보여 주고, 밝은 배경에서 이름으로 끝나는 세로 영상',
        referenceCount: 4,
        criteria: ['첫 장면은 클로즈업', '2초마다 장면 전환', '밝은 단색 배경'],
        criteriaTotal: 7,
        unknowns: ['배경 음악을 넣을까요?'],
      },
    }),
  },
  {
    category,
    scope: 'shop:write',
    name: 'save_video_style',
    title: '영상 스타일 저장',
    description: '뽑은 영상 스타일을 저장하고 스타일 번호를 줍니다.',
    properties: QUOTE,
    // The increment comes before the value is read, so the first saved style gets number 1.
    run: ({ shop }) => ({ message: '스타일을 저장했어요.', data: { styleId: ++studioOf(shop).styles } }),
  },
  {
    category,
    scope: 'shop:read',
    name: 'estimate_video_cost',
    title: '영상 견적',
    description: '영상의 예상 금액과 쓸 수 있는 금액, 장면 이미지를 줍니다.',
    run: ({ shop }) => ({
      message: '영상 견적이에요.',
      data: { quoteWon: QUOTE_WON, spendableWon: studioOf(shop).balanceWon, durationS: DURATION_S, images: SCENE_URLS },
    }),
  },
  {
    category,
    scope: 'shop:write',
    name: 'generate_video',
    title: '영상 만들기',
    description: '고객이 승인한 영상을 만드는 작업을 시작합니다.',
    properties: { title: { type: 'string', description: '영상 제목' }, ...QUOTE },
    required: ['title'],
    run({ shop, values, now }) {
      const studio = studioOf(shop)
      // Only checks; the charge follows on completion. If each job finishes before the next
      // starts, 20,000 falls to 13,460, 6,920 and 380, so three videos are possible and the fourth
      // is refused.
      if (studio.balanceWon < QUOTE_WON) throw refuse('타른캐시가 부족해요.')
      // push returns the new length, which is exactly the id of the job just added.
      const jobId = studio.jobs.push({ title: String(values.title), startedAt: now(), isDone: false })
      return answerJob(studio, jobId, now())
    },
  },
  {
    category,
    scope: 'shop:read',
    name: 'get_video_job',
    title: '영상 작업 확인',
    description: '영상 작업의 지금 상태를 줍니다. 만드는 중이면 잠시 뒤 다시 확인하세요.',
    properties: { job_id: { type: 'integer' } },
    required: ['job_id'],
    async run({ shop, values, now }) {
      const studio = studioOf(shop)
      const jobId = Number(values.job_id)
      const job = found(studio.jobs[jobId - 1], '영상 작업을')
      if (!job.isDone && now() - job.startedAt >= READY_AFTER_MS) {
        // Set before the await: a second call that arrives while the video is being read finds the
        // job done and neither charges nor adds the file again.
        job.isDone = true
        studio.balanceWon -= CHARGED_WON
        shop.assets.add({ folder: 'videos', name: `${job.title}.mp4`, type: 'video/mp4' }, await readVideo())
      }
      return answerJob(studio, jobId, now())
    },
  },
]
