/**
 * Runs the login page, which offers sign-in by a member button, by email and password, or through
 * the outside service. Each way posts through one helper that shows a failure in the problem line
 * and returns null, so the page moves on only after a successful answer. The elements are looked
 * up as the script loads, so they must already be in the document.
 */
interface Members {
  password: string
  members: { id: string; name: string; role: string; email: string; shops: string[] }[]
}

const find = <Element extends HTMLElement>(id: string) => document.getElementById(id) as Element
const problem = find('problem')

/** In a low window the message could stand below its edge. */
function showProblem(text: string) {
  problem.textContent = text
  problem.scrollIntoView({ block: 'nearest' })
}

/**
 * Null stands for a refusal as well as for a failed connection. A reply that is not JSON also ends
 * in the catch.
 */
async function send<Answer>(path: string, body: object = {}): Promise<Answer | null> {
  problem.textContent = ''
  try {
    const response = await fetch(path, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    const answer = await response.json()
    if (response.ok) return answer
    showProblem(answer.message)
  } catch {
    showProblem('서버에 연결하지 못했어요. 잠시 뒤 다시 시도해 주세요.')
  }
  return null
}

/** Back to the page that asked for the login, but never to another site. */
function nextPage() {
  // A path such as /crm/coupons resolves to this origin, while a full address keeps its own and
  // falls back to the dashboard.
  const next = new URL(new URLSearchParams(location.search).get('next') ?? '/dashboard', location.origin)
  return next.origin === location.origin ? next.pathname : '/dashboard'
}

async function signIn(body: object) {
  if (await send('/api/auth/sign-in', body)) location.assign(nextPage())
}

function memberButton({ id, name, role, shops }: Members['members'][number]) {
  const button = document.createElement('button')
  button.type = 'button'
  button.className = 'member'
  for (const [tag, text] of [
    ['b', `${name} · ${role}`],
    ['span', shops.join(', ')],
  ] as const) {
    button.append(Object.assign(document.createElement(tag), { textContent: text }))
  }
  button.addEventListener('click', () => void signIn({ memberId: id }))
  return button
}

async function start() {
  const { members, password }: Members = await (await fetch('/api/auth/members')).json()
  find('members').replaceChildren(...members.map(memberButton))
  // Needs at least one member. With an empty list this throws, and the catch of start shows the
  // message.
  find<HTMLInputElement>('email').placeholder = members[0]!.email
  find('password-note').textContent = `체험 비밀번호: ${password}`
}

find<HTMLFormElement>('sign-in').addEventListener('submit', (event) => {
  event.preventDefault()
  void signIn({ email: find<HTMLInputElement>('email').value, password: find<HTMLInputElement>('password').value })
})
find('provider').addEventListener('click', async () => {
  const answer = await send<{ url: string }>('/api/auth/provider')
  if (answer) location.assign(answer.url)
})
// The shop's callback redirects here with this mark when a login through the service fails.
if (location.search.includes('failed=provider')) showProblem('이음 계정으로 로그인하지 못했어요. 다시 시도해 주세요.')
start().catch(() => {
  showProblem('체험 계정을 불러오지 못했어요. 화면을 새로 고쳐 주세요.')
})
