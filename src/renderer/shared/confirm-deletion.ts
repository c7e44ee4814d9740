/**
 * Fills a shared dialog with the conversation's title and resolves to true only for a yes.
 */
const WORKTREE_NOTE = '별도 작업 공간도 함께 지워요. 커밋은 브랜치에 남고, .env처럼 Git에서 무시된 파일은 사라져요.'

/** Asks before a conversation is deleted for good, and names it. */
export function confirmDeletion(
  question: HTMLDialogElement,
  { title, isolated }: { title: string; isolated?: boolean },
): Promise<boolean> {
  question.querySelector('.subject')!.textContent = title
  question.querySelector('.note')!.textContent = isolated ? WORKTREE_NOTE : ''
  // The dialog keeps its last value, so an earlier yes would otherwise count when it is dismissed
  // with Escape.
  question.returnValue = ''
  question.showModal()
  return new Promise((done) => {
    question.addEventListener('close', () => done(question.returnValue === 'yes'), { once: true })
  })
}
