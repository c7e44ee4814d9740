/** An element as the gate receives it. A chain is the target, followed by its ancestors. */
export interface ScreenChainNode {
  role?: string
  name?: string
  /** Those of `data-agent-gate`, `type` and `href` that the element has. */
  attributes?: Record<string, string>
}

export interface ScreenGateHit {
  reason: 'attribute' | 'name'
  name: string
}

type Chain = readonly ScreenChainNode[]

export const EXTERNAL_LINK_REFUSAL = '외부 링크는 열지 않아요. 사용자에게 링크를 알려 주세요.'
export const FILE_INPUT_REFUSAL = '파일 선택 창은 열지 않아요.'

/** Links are excluded: following one executes nothing, whatever the name of a campaign is. */
const NAME_GATED_ROLES = ['button', 'menuitem']
const GATED_LABEL_RE =
  /발송|전송|보내기|등록|발급|라이브|켜기|확정|승인|결제|삭제|해지|제출|발행|탈퇴|(?<![a-z])on(?![a-z])|\b(?:send|submit|publish|delete|pay|launch|activate)\b/i

const INVISIBLE_RE = /[\p{Cf}\p{Default_Ignorable_Code_Point}]/gu

export const withoutInvisible = (name: string) => name.replace(INVISIBLE_RE, '')

/** Full-width letters and invisible characters must not hide a word, whether they split it or join it to the next. */
export const isGatedName = (name: string) =>
  [name, withoutInvisible(name)].some((spelling) => GATED_LABEL_RE.test(spelling.normalize('NFKC')))

/** The first control of a chain that only the user may operate. The page's own attribute precedes the name. */
export function findGate(chain: Chain): ScreenGateHit | null {
  for (const { role = '', name = '', attributes } of chain) {
    const mark = attributes?.['data-agent-gate']
    if (mark !== undefined) return { reason: 'attribute', name: name || mark }
    if (NAME_GATED_ROLES.includes(role.toLowerCase()) && isGatedName(name)) return { reason: 'name', name }
  }
  return null
}

export const inputType = (chain: Chain) => chain[0]?.attributes?.type?.toLowerCase() ?? ''
export const isPasswordInput = (chain: Chain) => inputType(chain) === 'password'
export const isFileInput = (chain: Chain) => inputType(chain) === 'file'

/** The first link of a chain that leads to another web origin, resolved as a browser would. */
export function findExternalLink(chain: Chain, wrenfieldOrigin: string) {
  const { origin } = new URL(wrenfieldOrigin)
  for (const { attributes: { href } = {} } of chain) {
    if (href === undefined || !URL.canParse(href, origin)) continue
    const url = new URL(href, origin)
    if (/^https?:$/.test(url.protocol) && url.origin !== origin) return href
  }
  return null
}

export const gateMessage = ({ name }: ScreenGateHit) =>
  `이 버튼은 사람이 직접 눌러야 해요: "${name}". 사용자에게 눌러 달라고 안내하세요.`

export const API_PATH_REFUSAL = 'API 경로로는 이동할 수 없어요. 화면 경로만 주세요. 예: /crm/campaigns'

/** Whether a path leads to the API once dot segments, escapes and repeated slashes are resolved. */
export function isApiPath(path: string) {
  const resolve = (text: string) => new URL(`http://shop${text}`).pathname
  const decoded = resolve(path).replace(/%([2-7][\da-f])/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
  const spellings = [resolve(path), resolve(decoded), resolve(decoded.replace(/[/\\]+/g, '/'))]
  return /^\/api$/i.test(path) || spellings.some((spelling) => /^\/+api\//i.test(spelling))
}
