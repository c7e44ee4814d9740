/** Asks before something is deleted for good, and names it. */
export function confirmDeletion(question: HTMLDialogElement, title: string): Promise<boolean> {
  question.querySelector('.subject')!.textContent = title
  question.returnValue = ''
  question.showModal()
  return new Promise((done) => {
    question.addEventListener('close', () => done(question.returnValue === 'yes'), { once: true })
  })
}
