/*
 * Fills the popover in which the user picks, adds and removes working folders. Each opening calls
 * `draw`, which reads the current state and hands new rows to `redraw`; only the category form is
 * built once and outlives a drawing. Choosing a row hides the menu and goes through `select`, and
 * adding a folder or a category ends in the same `select`. A removal leaves the menu open and
 * draws it again. Failed answers of the agent become notices.
 */
import type { AppState } from '../../../shared/app-state.js'
import type { ProjectView } from '../../../shared/tasks.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, el, label } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import { whileBusy } from '../../shared/while-busy.js'
import { WORKTREE_FILES } from '../../shared/worktree-files.js'
import type { MenuTools } from './menu-tools.js'
import { bindPopover, redraw } from './popover.js'

/**
 * Stands in when a failed answer has an empty error text, too, hence `||` and not `??` where it is
 * used.
 */
const UNKNOWN = '알 수 없는 이유'

interface FolderRow {
  name: string
  details: string
  title: string
  isCurrent: boolean
}

/**
 * A missing path is tested first, so a category is never worded as not found. A project at `/a/b`
 * shows `/a/b`, or `/a/b · 찾지 못함` when it is missing.
 */
function folderWords({ name, path, missing }: ProjectView): Omit<FolderRow, 'isCurrent'> {
  if (!path) {
    return { name, details: '분류 · 마케팅 작업공간으로 열어요', title: '분류 폴더 · 마케팅 작업공간으로 열어요' }
  }
  return missing
    ? { name, details: `${path} · 찾지 못함`, title: '폴더를 찾지 못했어요' }
    : { name, details: path, title: path }
}

/** Describes where the agent of a separate workspace works, and what is missing there. */
function workspaceLines({ isolated, worktreePath, worktreeError }: AppState['project']): HTMLElement[] {
  if (!isolated) return []
  const place = worktreeError
    ? el('p', 'hint danger', `별도 작업 공간을 확인하지 못했어요. ${worktreeError}`)
    : el('p', 'hint', `현재 별도 작업 공간: ${worktreePath ?? '준비 중'}`)
  return [place, el('p', 'hint', WORKTREE_FILES)]
}

/** Chooses the folder in which the task's agent works, and edits the list of folders. */
export function createProjectMenu(
  { getState, notice, flushSave }: MenuTools,
  agent: Pick<typeof window.agent, 'selectProject' | 'addProject' | 'addFolder' | 'removeProject'>,
) {
  const menu = byId('projectMenu')

  async function select(id: string | null) {
    // Awaited first, so that the agent isn't asked for another folder while `flushSave` is still
    // at work.
    await flushSave()
    const answer = await answerOf(agent.selectProject(id))
    if (!answer.ok) notice(answer.error || '작업 폴더를 바꾸지 못했어요.', true)
  }

  async function remove(id: string) {
    const answer = await answerOf(agent.removeProject(id))
    // The menu is still open here, so it must be drawn again at once; otherwise the row would stay
    // until the next opening.
    if (answer.ok) return draw()
    notice(`프로젝트를 빼지 못했어요: ${answer.error || UNKNOWN}`, true)
  }

  /** A new folder is selected at once. */
  async function addProject() {
    menu.hidePopover()
    const answer = await answerOf(agent.addProject())
    // A canceled answer is no failure: it ends without a notice, and the current folder stays.
    if (answer.ok) await select(answer.project.id)
    else if (!('canceled' in answer && answer.canceled)) {
      notice(`폴더를 등록하지 못했어요: ${answer.error || UNKNOWN}`, true)
    }
  }

  /** The new category is selected at once. Created once: a redraw must not lose a name that is being typed. */
  function categoryForm(): HTMLFormElement {
    const form = el('form', 'new-category')
    const name = Object.assign(el('input'), { placeholder: '새 분류 폴더 이름', maxLength: 50 })
    name.ariaLabel = name.placeholder
    const create = Object.assign(el('button', 'button', '만들기'), { type: 'submit' })
    form.append(icon('plus'), name, create)
    form.addEventListener('submit', async (event) => {
      event.preventDefault()
      // Spaces alone are no name, and while the button is disabled another submit creates nothing.
      if (!name.value.trim() || create.disabled) return name.focus()
      const answer = await whileBusy(create, () => answerOf(agent.addFolder(name.value)))
      if (!answer.ok) return notice(`분류 폴더를 만들지 못했어요: ${answer.error || UNKNOWN}`, true)
      // Cleared only after a success, so that a refused name can be corrected. The next drawing
      // shows this same form, and would show the old name with it.
      name.value = ''
      menu.hidePopover()
      await select(answer.project.id)
    })
    return form
  }
  const newCategory = categoryForm()

  function choice({ name, details, title, isCurrent }: FolderRow, choose: () => void): HTMLElement {
    const button = el('button', 'row')
    const words = el('span', 'words')
    const second = el('small')
    // Isolates the direction of the details, so that the slashes of a path keep their places
    // whatever the direction around it.
    second.append(el('bdi', null, details))
    // A long path is cut at its start, since its end names the folder.
    second.classList.toggle('path', details.includes('/') || details.includes('\\'))
    words.append(el('span', 'name', name), second)
    const mark = el('span', 'mark')
    if (isCurrent) mark.append(icon('check'))
    button.append(words, mark)
    button.title = title
    if (isCurrent) button.ariaCurrent = 'true'
    button.addEventListener('click', () => {
      // Closes without waiting for the agent; if the choice fails, a notice tells it.
      menu.hidePopover()
      choose()
    })
    return button
  }

  // The removal button stands beside the row's button, since buttons can't be nested. The arrow
  // keys of `bindPopover` find the row's button through `.line`, as its first button.
  function projectRow(project: ProjectView, isCurrent: boolean): HTMLElement {
    const line = el('div', 'line')
    line.classList.toggle('missing', project.missing)
    const removal = el('button', 'remove')
    label(removal, '목록에서 빼기(폴더는 지우지 않아요)')
    // Must follow `label`, because it reads the title. The name in front tells the otherwise equal
    // buttons apart.
    removal.ariaLabel = `${project.name} ${removal.title}`
    removal.append(icon('close'))
    removal.addEventListener('click', () => remove(project.id))
    line.append(
      choice({ ...folderWords(project), isCurrent }, () => select(project.id)),
      removal,
    )
    return line
  }

  function action(text: string, run: () => void): HTMLElement {
    const button = el('button', 'row action', text)
    button.prepend(icon('plus'))
    button.addEventListener('click', run)
    return button
  }

  function draw() {
    const project = getState()?.project
    if (!project) return
    const { current, list } = project
    // Stands for having no folder: it is marked when `current` is empty, and choosing it selects
    // `null`.
    const marketing = {
      name: '마케팅 작업공간',
      details: '렌필드 마케팅 지침으로 일해요',
      title: '',
      isCurrent: !current,
    }
    redraw(menu, [
      el('p', 'heading', '작업 폴더'),
      choice(marketing, () => select(null)),
      ...workspaceLines(project),
      ...(list.length ? [el('p', 'heading', '프로젝트 · 분류')] : []),
      ...list.map((one) => projectRow(one, one.id === current?.id)),
      el('hr'),
      action('폴더 추가…', addProject),
      newCategory,
    ])
  }

  bindPopover(menu, draw)
}
