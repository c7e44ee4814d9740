/*
 * Combines the git status, the diff of one file and the action form, with one message line for
 * their reports. refresh fetches the status, draw hands it to the file list, and select marks a
 * row and loads its diff, so a successful refresh also reloads the open diff. Answers overtaken by
 * a newer status request or by another selection are dropped.
 */
import type { AdeStatus } from '../../../shared/ade.js'
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import type { ChatPage } from '../chat-page.js'
import { createActionForm } from './action-form.js'
import { createFileList } from './file-list.js'
import { branchText, diffRuns, NO_ANSWER } from './panel-words.js'

/** The changed files, the diff of the selected one, and the actions on them. */
export function createChangesPane({ agent, getState }: Pick<ChatPage, 'agent' | 'getState'>) {
  const branchLabel = el('span', 'branch')
  const message = el('p', 'message')
  message.role = 'status'
  const diff = el('pre', 'diff')
  diff.role = 'region'
  diff.ariaLabel = '바뀐 내용'
  diff.tabIndex = 0
  diff.hidden = true
  let adeSelected: string | null = null
  /** Only the answer to the newest request is drawn. */
  let refreshes = 0
  /** The message says why there is no status. */
  let hasFailed = false

  const files = createFileList(select)
  const actions = createActionForm(agent, {
    isIsolated: () => getState()?.project.isolated === true,
    showMessage: adeSay,
    refresh,
  })

  function adeSay(text: string, warn = false, url?: string | null) {
    message.classList.toggle('warn', warn)
    // Replacing the children also removes the link of an earlier message.
    message.replaceChildren(text)
    if (url) {
      const link = el('a', null, url)
      link.href = url
      link.addEventListener('click', (event) => {
        event.preventDefault()
        void agent.openExternal(url)
      })
      message.append(' ', link)
    }
    message.scrollIntoView({ block: 'nearest' })
  }

  async function adeShowDiff(file: string) {
    const answer = await answerOf(agent.adeDiff(file))
    // Another file, or none, may have been selected during the wait.
    if (file !== adeSelected) return
    // The dataset names the file that is drawn, which differs from the selected one until its diff
    // arrives.
    const isOtherFile = diff.dataset.file !== file
    if (!answer.ok) {
      // The old diff would pass for that of the new file. If the same file fails to reload, its
      // last diff stays.
      if (isOtherFile) diff.hidden = true
      return adeSay(answer.error || NO_ANSWER, true)
    }
    const text = document.createDocumentFragment()
    for (const run of diffRuns(answer)) text.append(el('span', run.style, run.text))
    diff.replaceChildren(text)
    diff.dataset.file = file
    diff.hidden = false
    if (isOtherFile) diff.scrollTo(0, 0)
  }

  function select(file: string | null) {
    adeSelected = file
    files.mark(file)
    if (file === null) diff.hidden = true
    else void adeShowDiff(file)
  }

  function draw(status: AdeStatus) {
    branchLabel.title = branchLabel.textContent = branchText(status)
    const whenEmpty = status.isRepo
      ? '바뀐 파일이 없어요.'
      : 'git 저장소가 아니에요. 명령 실행 탭에서 git init 을 할 수 있어요.'
    files.show(status.files, whenEmpty)
    // A file that has left the status, for example after a commit, is deselected, and its diff is
    // hidden.
    select(status.files.some(({ path }) => path === adeSelected) ? adeSelected : null)
  }

  function clearStatus() {
    files.show([], '')
    branchLabel.title = branchLabel.textContent = ''
  }

  async function refresh() {
    // If request 2 starts before answer 1 arrives, own is 1 and refreshes is 2, so answer 1 is
    // dropped.
    const own = ++refreshes
    const answer = await answerOf(agent.adeStatus())
    if (own !== refreshes) return
    // Clears the message only after a failed refresh, so that the result of a commit otherwise
    // survives the refresh that follows it.
    if (hasFailed) adeSay('')
    hasFailed = !answer.ok
    if (answer.ok) return draw(answer)
    clearStatus()
    adeSay(answer.error || NO_ANSWER, true)
  }

  const element = el('div', 'pane')
  element.append(files.element, diff, actions.row, actions.form, message)
  return {
    element,
    branchLabel,
    refresh,
    clear() {
      clearStatus()
      select(null)
      actions.clear()
      adeSay('')
    },
  }
}
