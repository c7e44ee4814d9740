/*
 * Defines the read-only tools through which an agent reads the screen: captured API responses, the
 * element list, a highlight and a screenshot. A data read looks up one captured entry, optionally
 * narrows its JSON by path, then cuts the text to a byte limit and says how much is left. The view
 * tools only check and limit their arguments and pass the work to the given actions. Response
 * bodies and snapshots come from the page, so they are returned behind the NOT_INSTRUCTION prefix.
 */
import { defineTool } from '../server/define-tool.js'
import { failResult, imageResult, McpInputError, NOT_INSTRUCTION, textResult } from '../server/tool-results.js'
import type { ScreenActions } from './screen-actions.js'
import type { CapturedResponse, ScreenCapture } from './screen-capture.js'
import { parseBody, shownPath } from './screen-masking.js'
import { requireText, schemaOf } from './screen-tool-shared.js'

/** Codex cuts the middle out of results above about 40 KB. */
const DEFAULT_BYTES = 32_768

/** Leaves out a character that the limit would split. */
const firstBytes = (text: string, limit: number) =>
  new TextDecoder('utf-8', { ignoreBOM: true }).decode(Buffer.from(text).subarray(0, limit), { stream: true })

/**
 * Missing, zero and non-numeric values take the fallback; others are rounded down and clamped.
 * With the limits of max_bytes, 0 gives 32768, 100 gives 1024 and 999999 gives 200000.
 */
const bounded = (value: unknown, fallback: number, least: number, most: number) =>
  Math.min(most, Math.max(least, Math.floor(Number(value) || fallback)))

/** The value at a dotted path; undefined when there is none. Inherited members and an array's length are no data. */
export function pickPath(data: unknown, path: string) {
  let value = data
  // Empty pieces are dropped, so "rows..0" reads the same as "rows.0", and "." yields the whole
  // value.
  for (const piece of path.split('.').filter(Boolean)) {
    if (typeof value !== 'object' || value === null) return undefined
    // An array's indexes are enumerable but its length is not, so "rows.0" finds a row while
    // "rows.length" ends as undefined.
    value = Object.prototype.propertyIsEnumerable.call(value, piece) ? Reflect.get(value, piece) : undefined
  }
  return value
}

function readPart({ body, truncated }: CapturedResponse, path: string) {
  const data = parseBody(body)
  // Undefined means that the body could not be parsed. A cut body gets its own message, because
  // raising max_bytes without a path still reads its text.
  if (data === undefined) {
    throw new Error(
      truncated
        ? '본문이 잘려서 path를 쓸 수 없어요. max_bytes로 원본을 읽으세요.'
        : '본문이 JSON이 아니라 path를 쓸 수 없어요.',
    )
  }
  const value = pickPath(data, path)
  // Only undefined counts as absent: a JSON null at the path is returned as the text "null".
  if (value === undefined) throw new Error(`path "${path}"에 값이 없어요.`)
  return typeof value === 'string' ? value : JSON.stringify(value)
}

export const buildDataTools = (capture: Pick<ScreenCapture, 'get' | 'indexLines'>, getScreenPath: () => string) => [
  defineTool({
    name: 'screen_data_read',
    description:
      '사용자가 보고 있는 화면이 불러온 API 응답 본문을 읽습니다. 프롬프트 앞의 목차 번호(item)나 대괄호 id(예: d12), URL 일부를 주세요. 번호는 목차를 다시 만들 때 바뀔 수 있고 대괄호 id는 그대로예요. 큰 응답은 path(예: rows.0.sent)로 일부만 읽고, 잘리면 max_bytes를 올리거나 path로 좁히세요. 화면에 없는 데이터는 렌필드 MCP 도구로 조회하세요.',
    readOnly: true,
    properties: {
      item: {
        type: 'string',
        description:
          '목차 번호(숫자, "2" 같은 숫자 문자열도 번호로 봅니다) 또는 대괄호 id·URL 일부(문자열). 예: 2, d12, /api/crm/campaigns/12',
      },
      path: schemaOf('string', 'JSON 안의 경로. 점으로 구분, 배열은 숫자. 예: data.rows.0'),
      max_bytes: schemaOf('integer', `돌려줄 최대 바이트 수. 기본 ${DEFAULT_BYTES}, 최대 200000`),
    },
    required: ['item'],
    async run({ item, path, max_bytes }) {
      if (item == null || item === '') throw new McpInputError('item이 필요해요. 목차 번호나 URL 일부를 주세요.')
      // A numeric string such as " 2 " is looked up as the number 2, while "d12" stays a string
      // for an id or part of a URL.
      const isNumber = typeof item === 'number' || /^\s*\d+\s*$/.test(String(item))
      const entry = capture.get(isNumber ? Number(item) : String(item), getScreenPath())
      if (!entry) {
        const index = capture.indexLines(getScreenPath()).join('\n') || '(없음)'
        return failResult(`그런 항목이 없어요. 현재 목차:\n${index}`)
      }
      // The path is applied before the cut, so the limit counts the bytes of the selected part
      // only.
      const text = path ? readPart(entry, String(path)) : entry.body
      const shown = firstBytes(text, bounded(max_bytes, DEFAULT_BYTES, 1024, 200_000))
      // The limit is in bytes, but this difference is in string length, which the message gives as
      // characters.
      const more =
        text.length > shown.length ? `\n…(${text.length - shown.length}자 더 있어요. path나 max_bytes로 좁히세요)` : ''
      const size = `${entry.bytes}B${entry.truncated ? ', 원본 잘림' : ''}`
      const head = `${NOT_INSTRUCTION} ${entry.method} ${shownPath(entry.path)} (${size})`
      return textResult(`${head}\n${shown}${more}`)
    },
  }),
]

export const buildViewTools = (actions: Pick<ScreenActions, 'snapshot' | 'highlight' | 'screenshot'>) => [
  defineTool({
    name: 'screen_snapshot',
    description:
      '사용자가 보고 있는 렌필드 화면의 요소 목록을 ref와 함께 돌려줍니다. 화면을 읽거나 움직이기 전에 먼저 부르세요. ref는 이 스냅샷에서만 유효하고, 동작 뒤에는 새 스냅샷이 함께 돌아옵니다. …로 끝나는 값은 그 칸을 누르면 전부 나옵니다. 끝에 이 화면이 불러온 API 목차가 붙습니다.',
    readOnly: true,
    properties: { max_items: schemaOf('integer', '최대 항목 수. 기본 300') },
    run: async ({ max_items }, _signal, isReviewer) =>
      textResult(`${NOT_INSTRUCTION}\n${await actions.snapshot(bounded(max_items, 300, 20, 2000), isReviewer)}`),
  }),
  defineTool({
    name: 'screen_highlight',
    description:
      "화면 요소를 비추고 옆에 짧은 설명 말풍선을 띄웁니다. 사용자에게 '여기'를 보여줄 때, 또는 사람이 눌러야 하는 버튼을 가리킬 때 쓰세요. 다음 동작이나 화면 이동에서 자동으로 지워집니다.",
    readOnly: true,
    properties: {
      ref: schemaOf('string', 'screen_snapshot의 ref. 예: ref_12'),
      note: schemaOf('string', '말풍선 문구, 80자 안팎'),
    },
    required: ['ref'],
    async run({ ref, note }) {
      // The schema only suggests about 80 characters; this cut enforces a ceiling of 200.
      const name = await actions.highlight(requireText(ref, 'ref가 필요해요.'), String(note || '').slice(0, 200))
      return textResult(`"${name}" 요소를 비췄어요.`)
    },
  }),
  defineTool({
    name: 'screen_screenshot',
    description:
      '화면을 그림으로 찍습니다. 차트나 캔버스처럼 요소 목록에 안 잡히는 것을 볼 때만 쓰세요. 숫자는 screen_data_read가 정확합니다. 결과 좌표는 screen_click_at에 그대로 쓸 수 있고, 같은 그림이 파일로도 저장됩니다.',
    readOnly: true,

    async run() {
      const { width, height, filePath, cssPerPixel, pngBase64 } = await actions.screenshot()
      const text = `스크린샷 ${width}×${height}px. 파일: ${filePath}. 좌표 1px = CSS ${cssPerPixel}px.`
      return imageResult(text, pngBase64)
    },
  }),
]
