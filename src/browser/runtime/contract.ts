/** The work browser's tools: the only source of their descriptions and of the validation of their arguments. */
import { KEYS } from '../../tools/keys.js'
import { objectSchema as object } from '../../tools/server/define-tool.js'
import type { ActArguments } from './tab-driver.js'

/**
 * The `satisfies` clause lets in only actions the driver knows, plus `navigate`, which
 * `ActArguments` lacks. It does not check the other way round: an action added to `ActArguments`
 * but left out here still compiles, and the schema's enum then refuses it. `as const` keeps the
 * literal names, so `when` accepts no name outside this list.
 */
export const ACTIONS = [
  'click',
  'fill',
  'select',
  'upload',
  'press',
  'scroll',
  'navigate',
  'back',
  'forward',
  'reload',
  'dialog',
  'evaluate',
  'clickText',
  'clickAt',
  'waitFor',
] as const satisfies readonly (ActArguments['action'] | 'navigate')[]

/**
 * Both limits are inclusive and count characters, not bytes. A minimum of 1 refuses the empty
 * string.
 */
const text = (minLength: number, maxLength: number) => ({ type: 'string', minLength, maxLength })
const integer = (minimum: number, maximum: number) => ({ type: 'integer', minimum, maximum })
/**
 * The range is symmetric: `number(10_000)` accepts -10000 to 10000, so `deltaY` may be negative.
 */
const number = (limit: number) => ({ type: 'number', minimum: -limit, maximum: limit })
const boolean = { type: 'boolean' }
/**
 * One shape for tab, command, element, snapshot and REPL ids: 1 to 96 characters. It checks length
 * only, so whether the id exists must be found out later.
 */
const id = text(1, 96)
const line = text(1, 4096)
const code = text(1, 65536)

/**
 * `required` in the condition matters: `properties` alone also passes when `action` is absent, and
 * every branch would then apply at once. Since the constants differ, at most one branch applies to
 * a call.
 */
const when = (action: (typeof ACTIONS)[number], rule: object) => ({
  if: { properties: { action: { const: action } }, required: ['action'] },
  // biome-ignore lint/suspicious/noThenProperty: a keyword of JSON Schema
  then: rule,
})

/**
 * All actions share one flat list of properties, and the `allOf` branches only add what each one
 * requires. A `click` that also carries a `url` therefore passes. `back`, `forward` and `reload`
 * have no branch, because the three common properties are enough. `waitFor` uses `oneOf`, so
 * `selector` together with `text` matches two alternatives and is refused. `text` has no minimum,
 * so a `fill` with an empty string is valid.
 */
const actSchema = {
  ...object(
    {
      tabId: id,
      commandId: id,
      action: { type: 'string', enum: ACTIONS },
      ref: id,
      files: { type: 'array', items: line, minItems: 1, maxItems: 20 },
      text: { type: 'string', maxLength: 65536 },
      value: { type: 'string', maxLength: 4096 },
      key: { type: 'string', enum: Object.keys(KEYS) },
      deltaY: number(10_000),
      accept: boolean,
      promptText: { type: 'string', maxLength: 4096 },
      url: line,
      code,
      selector: line,
      x: number(100_000),
      y: number(100_000),
      exact: boolean,
      nth: integer(0, 100),
      timeoutMs: integer(10, 25_000),
      intervalMs: integer(10, 1000),
      frame: line,
    },
    ['tabId', 'action', 'commandId'],
  ),
  allOf: [
    when('click', { required: ['ref'] }),
    when('fill', { required: ['ref', 'text'] }),
    when('select', { required: ['ref', 'value'] }),
    when('upload', { required: ['ref', 'files'] }),
    when('press', { required: ['key'] }),
    when('scroll', { required: ['deltaY'] }),
    when('navigate', { required: ['url'] }),
    when('dialog', { required: ['accept'] }),
    when('evaluate', { required: ['code'] }),
    when('clickText', { required: ['text'] }),
    when('clickAt', { required: ['x', 'y'] }),
    when('waitFor', { oneOf: [{ required: ['selector'] }, { required: ['text'] }, { required: ['code'] }] }),
  ],
}

const reads = { readOnlyHint: true, destructiveHint: false }
const destroys = { readOnlyHint: false, destructiveHint: true }

/**
 * `fitsContract` finds an entry by its name and compiles its `inputSchema`. Ajv caches by the
 * identity of the schema object, so the schemas have to stay these same objects; building them
 * anew for each call would compile them each time. A tool listed here is not yet one that the host
 * accepts: `isToolCall` also wants it in `HOST_TOOLS`, which leaves out `browser_run`.
 */
export const contract = {
  version: 2,
  tools: [
    {
      name: 'browser_tabs',
      description: '현재 업무 프로필의 탭과 소유권·사용 가능 상태를 확인해요.',
      inputSchema: object({}),
      annotations: reads,
    },
    {
      name: 'browser_open',
      description: '앱 전용 업무 프로필에 HTTP(S) 탭을 열어요. 같은 commandId는 재실행하지 않아요.',
      inputSchema: object({ url: line, profileId: { type: 'string', enum: ['default'] }, commandId: id }, [
        'url',
        'commandId',
      ]),
      annotations: { readOnlyHint: false, destructiveHint: false },
    },
    {
      name: 'browser_snapshot',
      description:
        '지정한 탭의 주 문서와 그 안 iframe 문서의 요소 참조를 읽어요. iframe 항목은 frame 주소가 붙어요. ref나 selector로 하위 트리만, interactive로 조작 가능한 요소만 읽을 수 있어요. maxDepth·maxChars(UTF-8 바이트)로 크기를 제한해요. diff가 16KiB를 넘으면 diffTruncated가 붙어요. …로 끝나는 값은 그 칸을 누른 뒤의 snapshot에 전부 나와요. 이동·DOM 교체 후에는 새 snapshot을 읽으세요.',
      inputSchema: object(
        {
          tabId: id,
          since: id,
          ref: id,
          selector: line,
          interactive: boolean,
          maxDepth: integer(0, 50),
          maxChars: integer(1, 65536),
        },
        ['tabId'],
      ),
      annotations: reads,
    },
    {
      name: 'browser_act',
      description:
        '탭을 이동하거나 주 문서·iframe의 ref를 클릭·입력·선택하고 파일을 올려요. 동작마다 필요한 값: click ref, fill ref·text, select ref·value, upload ref·files, press key, scroll deltaY, navigate url, dialog accept, evaluate code, clickText text, clickAt x·y, waitFor는 selector·text·code 중 하나. click은 가려짐·StaticText를 만나면 클릭 가능한 조상 DOM 클릭, Escape, 좌표, 키보드 순서로 자동 복구해요. clickText는 화면의 텍스트로 클릭하고, clickAt은 좌표로 클릭해요. evaluate는 페이지 JavaScript를 실행하고, waitFor는 selector·text·code 조건을 기다려요. upload는 파일 입력이나 파일 선택 창을 여는 버튼의 ref에 로컬 절대 경로 파일을 넣어요. 둘 다 snapshot에 없으면 StaticText의 ref를 주세요. 페이지에 하나뿐인 파일 입력에 넣어요. dialog는 열린 JS 대화창을 accept(true)·dismiss(false)해요. unknown 결과는 자동 재시도하지 말고 탭 상태를 확인하세요. 결과에 inputMode·recovery·target·verification·documentChanged·popup·download·fileChooserFallback이 붙을 수 있어요. verification:unverified면 snapshot이나 URL로 실제 변화를 확인하세요. canceledPrompt는 페이지의 그 질문이 취소로 닫혔다는 뜻이에요. 글을 입력받는 질문은 앱이 열 수 없어 늘 취소돼요. snapshot으로 결과를 확인하세요.',
      inputSchema: actSchema,
      annotations: destroys,
    },
    {
      name: 'browser_screenshot',
      description:
        '지정한 업무 탭의 화면을 이미지로 읽어요. clickAt에는 그림의 좌표에 결과의 cssPerPixel을 곱해서 주세요.',
      inputSchema: object({ tabId: id }, ['tabId']),
      annotations: reads,
    },
    {
      name: 'browser_close',
      description: '현재 실행에서 에이전트가 만든 탭을 닫아요. 사람이 열거나 이전 실행에서 빌린 탭은 닫지 않아요.',
      inputSchema: object({ tabId: id, commandId: id }, ['tabId', 'commandId']),
      annotations: destroys,
    },
    {
      name: 'browser_run',
      description:
        '지속 JavaScript REPL에서 browser API를 실행해요. 변수와 탭 handle을 유지해요. unknown 셀은 같은 ID로 재평가하지 않아요.',
      inputSchema: object({ code, commandId: id, replId: id, timeoutMs: integer(10, 120_000) }, ['code', 'commandId']),
      annotations: destroys,
    },
  ],
}
