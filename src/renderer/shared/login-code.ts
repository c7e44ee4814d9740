/** What both login forms say while an agent's login asks for the code that the browser shows. */

export const CODE_WANTED = '브라우저에 표시된 코드를 붙여 넣어 주세요'
export const CODE_REFUSED = '코드를 다시 확인해 주세요'
export const LOGIN_UNCONFIRMED = '브라우저 로그인이 확인되지 않았어요. 다시 시도해 주세요.'

export function setCodeChecking(submit: HTMLButtonElement, isChecking: boolean): void {
  submit.disabled = isChecking
  submit.textContent = isChecking ? '확인 중…' : '코드 확인'
}
