/*
 * Turns a parsed video card block into an HTML string. Jobs are first merged with the job table,
 * then a function for the view, and for jobs the status, assembles the card from small helpers
 * that leave out empty pieces. Free text from the block is escaped on its way in, while numbers
 * and fixed choices are inserted as they are because the spec's rules have limited them. Pictures
 * and videos are written as placeholders whose data attributes tell the page what to put there.
 */
import { escapeHtml } from '../../shared/escape-html.js'
import { type JobSpec, parse, type StyleSpec, type TimelineSpec, withLatest } from './video-card-spec.js'

const MAX_PROGRESS = 95
const MARKS = { ok: '맞음', check: '확인', off: '어긋남' }
const STATES = {
  QUEUED: '차례를 기다리는 중이에요',
  RUNNING: '만드는 중이에요',
  DONE: '완성됐어요',
  FAILED: '만들지 못했어요',
}
/**
 * Only these ratios may reach a style attribute. The spec accepts any text as a ratio, so
 * '9:16;color:red' gets no style here and appears as escaped text in the heading.
 */
const RATIOS = new Set(['9:16', '4:5', '1:1', '16:9'])
const TALL = new Set(['9:16', '4:5'])

/** Absent, false and empty pieces are omitted. */
type Piece = string | false | null | undefined

/** A bar never looks finished before the job is reported as finished. */
export const progressWidth = (seconds: number, expected: number) =>
  `${Math.min(MAX_PROGRESS, Math.floor((seconds / expected) * 100))}%`

/**
 * Zero counts as present, so an amount of 0 is still shown where a plain truth test would drop it.
 */
const has = <Value>(value: Value | null | undefined): value is Value => value !== null && value !== undefined
/**
 * Puts a comma before each group of three digits counted from the end: 6761 becomes 6,761원. The \B
 * prevents a leading comma in 123456. It expects whole amounts, which the spec's rules ensure.
 */
const won = (amount: number) => `${String(amount).replace(/\B(?=(\d{3})+$)/g, ',')}원`
/**
 * Gives an empty string when no piece is left, which is how box and money know to omit their
 * element.
 */
const all = (...pieces: Piece[]) => pieces.filter(Boolean).join('')
/**
 * Joins without escaping. Callers escape either the pieces or, through line, the result; doing
 * both would show entities as text.
 */
const dotted = (...pieces: Piece[]) => pieces.filter(Boolean).join(' · ')
/** An element around markup, and one around text. Both are omitted when they would be empty. */
const box = (name: string, ...markup: Piece[]) => all(...markup) && `<div class="${name}">${all(...markup)}</div>`
/**
 * The way for plain text to get into an element: it escapes, whereas box inserts its markup
 * unchanged.
 */
const line = (name: string, text: Piece) => box(name, text && escapeHtml(text))
const items = (name: string, rows: string[]) => rows.length > 0 && `<ul class="${name}">${rows.join('')}</ul>`

const head = (title: string, meta: Piece, version?: number | null) =>
  box(
    'vc-head',
    box('vc-title', escapeHtml(title), has(version) && ` <span class="vc-ver">v${version}</span>`),
    line('vc-meta', meta),
  )
/**
 * The colon becomes a slash, as CSS writes ratios: 9:16 turns into 9 / 16. The result starts with
 * a space because it directly follows another attribute.
 */
const ratioOf = (ratio: Piece) => (ratio && RATIOS.has(ratio) ? ` style="--vc-ar: ${ratio.replace(':', ' / ')}"` : '')
/**
 * Writes a placeholder that loads nothing itself. The page reads the address, alternative text and
 * kind from the attributes and swaps in the media; data-lazy makes it set the video's preload to
 * none.
 */
const place = (address: string, alt: string, kind: 'image' | 'video', { lazy = false } = {}) =>
  `<span class="vc-media" data-media="${escapeHtml(address)}" data-alt="${escapeHtml(alt)}" data-kind="${kind}"${lazy ? ' data-lazy' : ''}></span>`
const emptyPlace = (content = '') => `<div class="vc-media-empty">${content}</div>`
const money = (...lines: Piece[]) =>
  all(...lines) && `<details class="vc-money"><summary>금액 보기</summary>${all(...lines)}</details>`

/**
 * A button's text is sent as the user's message and may approve a cost, so it never contains text of the block. Buttons
 * are drawn disabled; the page enables those that may be used.
 */
const button = (label: string, send: string, { primary = false } = {}) =>
  `<button type="button" class="button vc-btn${primary ? ' primary' : ''}" data-send="${send}" disabled>${label}</button>`
const mainButton = (label: string, send: string) => button(label, send, { primary: true })

function style(spec: StyleSpec) {
  const { styleId, referenceCount } = spec
  const criteria = spec.criteria ?? []
  // The criteria that the block counts but does not list: a total of 13 with one listed gives 12.
  // Without a total the result is zero or negative, and no extra chip is drawn.
  const more = (spec.criteriaTotal ?? 0) - criteria.length
  const subStyles = (spec.subStyles ?? []).map(
    ({ name, note, refs }) =>
      `<li class="vc-sub-style">${dotted(`<b>${escapeHtml(name)}</b>`, note && escapeHtml(note), has(refs) && `참고 ${refs}개`)}</li>`,
  )
  // False when there are none, which the card tests before adding the box, as its fixed title
  // alone would keep that box from being omitted.
  const unknowns = items(
    'vc-points',
    (spec.unknowns ?? []).map((point) => `<li>${escapeHtml(point)}</li>`),
  )
  return all(
    head(spec.name, has(referenceCount) && `참고 영상 ${referenceCount}개에서 뽑았어요`),
    line('vc-summary', spec.summary),
    line('vc-note', spec.detail),
    items('vc-sub-styles', subStyles),
    box('vc-chips', ...criteria.map((text) => line('vc-chip', text)), more > 0 && line('vc-chip more', `외 ${more}개`)),
    unknowns && box('vc-unknowns', line('vc-unknowns-title', '확인이 필요해요'), unknowns),
    box(
      'vc-actions',
      has(styleId)
        ? mainButton('이 스타일로 만들기', `스타일 ${styleId}번으로 영상 만들어 줘.`)
        : mainButton('이 스타일 저장하기', '이 스타일 저장해 줘.'),
    ),
  )
}

/** The cost summary and the main button of a timeline. Nothing can be approved without an estimate. */
function approval({ quoteWon, balanceWon, imageSpentWon, scenes }: TimelineSpec) {
  const quote = has(quoteWon) && line('vc-quote', `영상 예상 ${won(quoteWon)}`)
  const balance = has(balanceWon) && `쓸 수 있는 금액 ${won(balanceWon)}`
  // A balance equal to the quote is enough. When it is lower, the approving button is replaced by
  // one that asks how to top up, and the details start open so that the shortfall is visible. With
  // a quote of 6761 and a balance of 3000 it reads 3,761원.
  if (has(quoteWon) && has(balanceWon) && balanceWon < quoteWon) {
    const lines = all(quote, line('vc-sub', balance), line('vc-need', `${won(quoteWon - balanceWon)}이 더 필요해요`))
    return {
      amounts: `<details class="vc-money short" open><summary>타른캐시가 부족해요</summary>${lines}</details>`,
      action: mainButton('충전 방법 보기', '타른캐시 충전 방법 알려 줘.'),
    }
  }
  const pictures = scenes.filter(({ image }) => image).length
  const spent = has(imageSpentWon) && `장면 이미지 ${pictures}장 ${won(imageSpentWon)} 사용`
  // Without a quote the action is false, so the timeline keeps just its edit button.
  return {
    amounts: money(quote, line('vc-sub', dotted(spent, balance))),
    action: has(quoteWon) && mainButton('이대로 영상 만들기', '이대로 영상 만들어 줘.'),
  }
}

function timeline(spec: TimelineSpec) {
  const { scenes, aspectRatio, criteria } = spec
  // Returns unescaped text, such as 0~5초 followed by the badge. The segments escape it themselves
  // and the cells pass it to line.
  const spanOf = ({ startS, endS, badge }: (typeof scenes)[number]) => dotted(`${startS}~${endS}초`, badge)
  // The length in seconds is the flex weight, so a scene of 10 seconds is twice as wide as one of
  // 5. Validation has ensured that each length is positive.
  const segments = scenes.map(
    (scene) =>
      `<span class="vc-seg${scene.badge ? ' hl' : ''}" style="flex: ${scene.endS - scene.startS} 1 0">${escapeHtml(spanOf(scene))}</span>`,
  )
  const cells = scenes.map((scene, index) =>
    box(
      scene.badge ? 'vc-scene hl' : 'vc-scene',
      scene.image ? place(scene.image, `${index + 1}번 장면: ${scene.title}`, 'image') : emptyPlace(),
      line('vc-range', spanOf(scene)),
      line('vc-scene-title', scene.title),
      line('vc-note vc-scene-text', scene.text && `얹힐 글자 · ${scene.text}`),
      line('vc-note', scene.note),
    ),
  )
  // The added classes carry their own leading space because the pieces are joined without a
  // separator.
  const grid = all('vc-scenes', scenes.length === 1 && ' one', TALL.has(aspectRatio ?? '') && ' tall')
  const { amounts, action } = approval(spec)
  return all(
    head(spec.title ?? '장면 타임라인', dotted(spec.styleName, `${spec.durationS}초`, aspectRatio)),
    `<div class="vc-bar" aria-hidden="true">${segments.join('')}</div>`,
    `<div class="${grid}"${ratioOf(aspectRatio)}>${cells.join('')}</div>`,
    criteria &&
      line('vc-criteria', dotted(`스타일 기준 ${criteria.total}개 중 ${criteria.matched}개에 맞아요`, criteria.note)),
    amounts,
    box('vc-actions', button('장면 고치기', '장면을 고치고 싶어.'), action),
  )
}

const titleOf = ({ title, jobId }: JobSpec) => title ?? `작업 ${jobId}번 영상`
const remakeButton = ({ jobId }: JobSpec) => button('다시 만들기', `작업 ${jobId}번 영상을 고쳐서 다시 만들고 싶어.`)

/**
 * Draws queued jobs as well as running ones.
 */
function runningJob(spec: JobSpec) {
  // The default covers a missing elapsed time. Null cannot arrive, since the rule for this field
  // refuses it in the block and in the job table.
  const { elapsedS = 0, expectedS, durationS, quoteWon } = spec
  const pictures = (spec.scenes ?? []).map((address, index) => place(address, `${index + 1}번 장면`, 'image'))
  // The dash keeps a cell's second line, which would be omitted for an empty value.
  const cell = (key: string, value: Piece) => box('vc-cell', line('vc-cell-k', key), line('vc-cell-v', value || '-'))
  const quote = has(quoteWon) && `예상 ${won(quoteWon)} — `
  // An expected time that is missing or 0 gives a note instead of a bar, which also avoids
  // dividing by zero. The bar's data attributes let the page advance it between reports; the
  // inline width is its starting point.
  return all(
    pictures.length > 0 && `<div class="vc-pics"${ratioOf(spec.aspectRatio)}>${pictures.join('')}</div>`,
    expectedS
      ? `<div class="vc-bar" data-elapsed-s="${elapsedS}" data-expected-s="${expectedS}"><i style="width: ${progressWidth(elapsedS, expectedS)}"></i></div>`
      : line('vc-note', STATES.RUNNING),
    box(
      'vc-cells',
      cell('모델', spec.model),
      cell('길이·화질', dotted(has(durationS) && `${durationS}초`, spec.resolution, spec.aspectRatio)),
      cell('소리', spec.generateAudio ? '모델이 직접' : '없음'),
      cell('참고 이미지', `${spec.referenceImageCount ?? pictures.length}장`),
    ),
    money(line('vc-sub', all(quote, '완성된 뒤 실제 쓴 만큼만 빠져요. 실패하면 0원이에요.'))),
  )
}

function finishedJob(spec: JobSpec) {
  const { jobId, videoUrl, textVideoUrl, chargedWon, quoteWon, balanceWon } = spec
  const criteria = spec.criteria ?? []
  // The version with text is preferred. The plain one is offered separately below only if both
  // exist, so the same video is not shown twice.
  const video = textVideoUrl ?? videoUrl
  const matched = criteria.filter(({ state }) => state === 'ok').length
  // The state serves as a class and as a key of MARKS, which works because the spec allows just
  // the three states listed there.
  const marks = items(
    'vc-marks',
    criteria.map(
      ({ state, label, note }) =>
        `<li class="vc-mark ${state}"><b>${MARKS[state]}</b> ${escapeHtml(dotted(label, note))}</li>`,
    ),
  )
  // Loaded lazily, as it sits inside closed details and may never be played.
  const plainVideo =
    textVideoUrl && videoUrl && place(videoUrl, `작업 ${jobId}번 글자 없는 원본`, 'video', { lazy: true })
  const others = dotted(has(quoteWon) && `예상 ${won(quoteWon)}`, has(balanceWon) && `남은 금액 ${won(balanceWon)}`)
  const side = all(
    marks && box('vc-score', line('vc-score-title', `${criteria.length}개 중 ${matched}개 일치`), marks),
    line('vc-note', '소재함에 저장됐어요'),
    plainVideo && `<details class="vc-raw"><summary>글자 없는 원본 보기</summary>${plainVideo}</details>`,
    money(
      line('vc-quote', has(chargedWon) ? `빠진 금액 ${won(chargedWon)}` : '금액을 확인하는 중이에요'),
      line('vc-sub', others),
    ),
  )
  // A finished job may have no address yet. Its place then holds a button that asks for the video
  // again, which comes before the card's other buttons.
  const player = video
    ? place(video, titleOf(spec), 'video')
    : emptyPlace(button('영상 다시 불러오기', `작업 ${jobId}번 영상 다시 보여 줘.`))
  return all(
    box('vc-done', box('vc-done-video', player), box('vc-done-side', side)),
    box(
      'vc-actions',
      remakeButton(spec),
      mainButton('메타 광고에 올리기', `작업 ${jobId}번 영상을 메타 광고에 올려 줘.`),
    ),
  )
}

/**
 * The fallback text covers an empty error as well as a missing or null one. The error is free text
 * and is escaped by line.
 */
const failedJob = (spec: JobSpec) =>
  all(
    line('vc-error', spec.error || '이유를 알 수 없어요'),
    box('vc-money', line('vc-sub', '빠진 금액은 없어요')),
    box('vc-actions', remakeButton(spec)),
  )

function job(spec: JobSpec) {
  // The spec admits exactly these four statuses, so the lookup finds a function for each. A new
  // status needs an entry here and in STATES.
  const body = { QUEUED: runningJob, RUNNING: runningJob, DONE: finishedJob, FAILED: failedJob }[spec.status]
  return head(titleOf(spec), STATES[spec.status], spec.version) + body(spec)
}

/** Returns the markup of a block's card, or null for a block that stays code. `jobs` is the conversation's job table. */
export function fromJson(source: string, { jobs }: { jobs?: unknown } = {}): string | null {
  const spec = parse(source)
  if (!spec) return null
  if (spec.view === 'job') {
    // The view and the job number come from the block, not the table. The page uses the number in
    // the attribute to find the cards to redraw or fold when a job changes.
    return `<section class="vc vc-job" data-job-id="${spec.jobId}">${job(withLatest(spec, jobs))}</section>`
  }
  return `<section class="vc vc-${spec.view}">${spec.view === 'style' ? style(spec) : timeline(spec)}</section>`
}
