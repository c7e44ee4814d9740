/*
 * Builds the view that edits the captions of a video project, starts renders through the desktop
 * bridge and plays or saves the results. The view picks a project from the query and hands it to
 * the editor, which joins a caption form and a render list to the job events of the bridge. A
 * render saves the captions first, so it runs on what the fields show. The signal of the view ends
 * the work: on abort the progress listener is dropped and the player's object URL is released.
 */
import type { DesktopMarker } from '../../../../src/shared/bridge/web-app.js'
import type { VideoJobSnapshot, VideoProjectSummary } from '../../../../src/shared/video.js'
import { el } from './element.js'
import { attempt, card, choices, empty, field, heading, notify, table } from './parts.js'
import { guardLeaving, type View } from './router.js'

type Bridge = DesktopMarker['video']

const TITLE = '영상 편집'
const CAPTION = 'argument='
const head = () => heading(TITLE, '자막을 고치고 이 컴퓨터에서 바로 렌더링해요.')
const button = (text: string, action: () => Promise<void>, kind = '') =>
  el('button', { type: 'button', class: `button ${kind}`, click: attempt(action) }, text)

/** The captions of a project's recipe, one field each. */
function createCaptionForm(video: Bridge, { id, recipe }: VideoProjectSummary) {
  // The baseline for finding changes. A project without a recipe gets an empty list, so it never
  // counts as changed and is never composed.
  let saved = recipe ?? []
  // One slot per recipe entry, with null for entries that are not captions, so that positions
  // match the recipe. ['x', 'argument=Hi'] gives [null, a field with 'Hi'].
  const inputs = saved.map((value, index) =>
    value.startsWith(CAPTION) ? el('input', { name: `caption-${index}`, value: value.slice(CAPTION.length) }) : null,
  )
  // Entries without a field pass through unchanged and captions get their prefix back, so the
  // whole recipe can be sent.
  const edited = () => saved.map((value, index) => (inputs[index] ? CAPTION + inputs[index].value : value))
  const isChanged = () => edited().some((value, index) => value !== saved[index])
  // The router clears the guard before it runs a view, so every new form has to register its own
  // check.
  guardLeaving(isChanged)

  async function save() {
    // The baseline moves to the recipe that the bridge returns. If composing fails, it stays as it
    // was and the form still counts as changed.
    if (isChanged()) saved = (await video.compose(id, edited())).recipe ?? []
  }

  // Labels count captions only, while the input names keep the recipe position: a single caption
  // at index 3 is named caption-3 but labelled 1.
  const fields = inputs.filter((input) => input !== null).map((input, index) => field(`자막 ${index + 1}`, input))
  const saveButton = button('자막 저장', () => save().then(() => notify('자막을 저장했어요.')))
  const element = recipe
    ? el('div', { class: 'form' }, ...fields, el('div', { class: 'actions' }, saveButton))
    : el('p', { class: 'muted' }, '프로젝트 파일을 직접 고친 영상이라 여기서는 편집할 수 없어요.')
  return { element, save }
}

/** The player, and the list of a project's renders. */
function createRenders(video: Bridge, id: string, signal: AbortSignal) {
  const player = el('video', { class: 'render-player', controls: true, hidden: true, 'aria-label': '렌더링한 영상' })
  // The player's own menu would save the file without its name.
  player.setAttribute('controlslist', 'nodownload')
  const list = el('div')
  signal.addEventListener('abort', () => URL.revokeObjectURL(player.src))

  // Each call creates a new object URL, which keeps the bytes in memory until the caller revokes
  // it.
  async function addressOf(file: string) {
    const bytes = await video.readRender(id, file)
    return URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: 'video/mp4' }))
  }
  async function open(file: string) {
    const address = await addressOf(file)
    // The view may have been left during the read. The abort listener has already run by then and
    // would not release this address.
    if (signal.aborted) return URL.revokeObjectURL(address)
    URL.revokeObjectURL(player.src)
    player.src = address
    player.hidden = false
  }
  async function save(file: string) {
    const address = await addressOf(file)
    el('a', { href: address, download: file }).click()
    // The download still needs the address after click() returns, so it is released a minute
    // later.
    setTimeout(() => URL.revokeObjectURL(address), 60_000)
  }
  const play = (file: string) => open(file).then(() => player.play())

  function show({ renders }: VideoProjectSummary) {
    // Sizes are in decimal megabytes: 12,345,678 bytes shows as 12.3MB.
    const rows = table<(typeof renders)[number]>(
      '렌더링 결과',
      [
        { name: '파일', value: ({ file }) => file },
        { name: '크기', value: ({ bytes }) => `${(bytes / 1e6).toFixed(1)}MB`, isNumber: true },
        { name: '보기', value: ({ file }) => button('재생', () => play(file), 'small'), isNumber: true },
        { name: '저장', value: ({ file }) => button('내려받기', () => save(file), 'small'), isNumber: true },
      ],
      renders,
    )
    list.replaceChildren(renders.length ? rows : empty('아직 결과가 없어요', '렌더링하면 여기서 볼 수 있어요.'))
  }

  return { element: card('결과', null, player, list), open, show }
}

async function editor(video: Bridge, project: VideoProjectSummary, signal: AbortSignal) {
  const { id, info, aspect, segments } = project
  const captions = createCaptionForm(video, project)
  const renders = createRenders(video, id, signal)
  const bar = el('meter', { min: 0, max: 100, 'aria-label': '렌더링 진행률' })
  const state = el('p', { class: 'muted', role: 'status' })
  // Empty while no job of this project is known to run; the stop button then does nothing.
  let runningId = ''

  // The buttons are locked before the first await, so a second click cannot start another render.
  // After a successful start it is follow that unlocks them, when the job ends; after a failure
  // this does, and passes the error on.
  const render = (preset: 'preview' | 'final') => async () => {
    showRunning(true)
    try {
      await captions.save()
      await video.render(id, preset)
    } catch (error) {
      showRunning(false)
      throw error
    }
  }
  const starts = [button('미리보기 렌더링', render('preview'), 'primary'), button('최종 렌더링', render('final'))]
  const stop = button('멈추기', async () => {
    if (runningId) await video.cancel(runningId)
  })

  function showRunning(isRunning: boolean) {
    for (const start of starts) start.disabled = isRunning
    stop.hidden = !isRunning
    bar.hidden = !isRunning
  }

  // The project given to the editor lists the renders from before, so it is read again. The first
  // render in the list is the one opened.
  async function showNewest() {
    const latest = await video.getProject(id)
    renders.show(latest)
    if (latest.renders[0]) await renders.open(latest.renders[0].file)
  }

  // Events of other projects arrive here too and must not touch these controls.
  function follow({ projectId, status, percent, error, ...job }: VideoJobSnapshot) {
    if (projectId !== id) return
    runningId = status === 'running' ? job.id : ''
    showRunning(status === 'running')
    bar.value = percent
    const texts = {
      running: `렌더링 중 ${percent}%`,
      done: '렌더링했어요.',
      cancelled: '멈췄어요.',
      failed: error ?? '',
    }
    state.textContent = texts[status]
    if (status === 'done') attempt(showNewest)()
  }

  showRunning(false)
  renders.show(project)
  // Listening starts before the running jobs are listed, so no progress is missed in between. What
  // onProgress returns is called on abort.
  signal.addEventListener('abort', video.onProgress(follow))
  // Picks up a render that was started before this view was opened.
  for (const job of await video.listJobs()) if (job.status === 'running') follow(job)
  // A set keeps the order of first use: clips a, b, a show as a → b.
  const clips = [...new Set(segments.map(({ clip }) => clip))].join(' → ')
  const facts = el(
    'p',
    { class: 'muted' },
    [aspect, info?.seconds && `${info.seconds}초`, clips].filter(Boolean).join(' · '),
  )
  const controls = el('div', { class: 'render-controls' }, el('div', { class: 'actions' }, ...starts, stop), bar, state)
  return el(
    'div',
    { class: 'columns' },
    card(project.name, null, el('div', { class: 'stack' }, facts, captions.element, controls)),
    renders.element,
  )
}

/** Edits and renders the video projects on the user's computer, which only the desktop app can reach. */
export const showVideoEditor: View = async ({ query, choose, signal }) => {
  const video = (window as { wrenfieldDesktop?: DesktopMarker }).wrenfieldDesktop?.video
  const page = (...content: Node[]) => ({ title: TITLE, content: [head(), ...content] })
  if (!video) return page(empty('데스크톱 앱에서 열어 주세요', '영상은 내 컴퓨터에서 편집하고 렌더링해요.'))
  const projects = await video.listProjects()
  // A missing or unknown id falls back to the first project.
  const project = projects.find(({ id }) => id === query.get('project')) ?? projects[0]
  if (!project) return page(empty('영상 프로젝트가 없어요', '프로젝트가 생기면 여기에 보여요.'))
  const names = projects.map(({ id, name }): [string, string] => [id, name])
  const others = choices('project', '프로젝트', names, project.id, (id) => choose('project', id))
  return page(...(projects.length > 1 ? [others] : []), await editor(video, project, signal))
}
