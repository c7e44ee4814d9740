/*
 * Checks an agent's arguments for screen actions, calls the matching action and words its outcome.
 * Invalid arguments throw before the page is touched. An action returns either a stop, which
 * becomes a failed result, or details with a new snapshot, which `actionOutcome` puts after a
 * sentence and the data notice. Batches take their own path through `runBatch`, since they can end
 * partly done and must report both the finished steps and the failure.
 */
import { fieldsOf } from '../../shared/read-value.js'
import { isKeyName, KEYS } from '../keys.js'
import { defineTool, objectSchema } from '../server/define-tool.js'
import { failResult, McpInputError, NOT_INSTRUCTION, textResult } from '../server/tool-results.js'
import { type BatchOperation, isStop, type ScreenActionResult, type ScreenActions } from './screen-actions.js'
import { API_PATH_REFUSAL, gateMessage, isApiPath } from './screen-gate.js'
import { batchFailure, isBatchList, listSchema, requireText, schemaOf } from './screen-tool-shared.js'

const TEXT = schemaOf('string')
/**
 * An empty ref becomes null, so it is treated like a missing one.
 */
const refArg = (ref: unknown) => requireText(ref || null, 'ref가 필요해요. screen_snapshot의 ref를 주세요.')

/**
 * `sentence` runs only for a completed action, so it can rely on the fields of `Done`. The
 * snapshot comes after the notice because its text is from the page.
 */
function actionOutcome<Done extends object>(outcome: ScreenActionResult<Done>, sentence: (done: Done) => string) {
  if (isStop(outcome)) return failResult('gated' in outcome ? gateMessage(outcome.gated) : outcome.refused)
  return textResult(`${sentence(outcome)}\n${NOT_INSTRUCTION}\n${outcome.text}`)
}

/**
 * Builds the operation from known fields only; anything else in the entry, such as `submit`, is
 * dropped here.
 */
function readOperation(entry: unknown, index: number): BatchOperation {
  const { type, ref, text, value, clear } = fieldsOf(entry)
  const place = `actions[${index}]`
  if (type !== 'type' && type !== 'select') throw new McpInputError(`${place}는 type 또는 select만 돼요.`)
  const target = { ref: requireText(ref || null, `${place}.ref가 필요해요.`) }
  // `text` is passed without the `|| null` used for ref, so an empty string is not turned into a
  // missing one. Clearing is on unless `clear` is exactly false.
  return type === 'type'
    ? { ...target, type, text: requireText(text, `${place}.text가 필요해요.`), clear: clear !== false }
    : { ...target, type, value: requireText(value, `${place}.value가 필요해요.`) }
}

async function runBatch(actions: Pick<ScreenActions, 'batch'>, list: unknown) {
  if (!isBatchList(list)) throw new McpInputError('actions는 type 또는 select 1개 이상 20개 이하 배열이어야 해요.')
  // Reads the whole list before the first action runs, so a malformed last entry leaves the page
  // unchanged.
  const operations = list.map(readOperation)
  // Looks at the raw entries because `readOperation` drops `submit`, and the flag would otherwise
  // be ignored silently. For a select followed by a type with `submit: true`, this gives 1 and the
  // batch is refused before it starts.
  const submitting = list.map(fieldsOf).findIndex(({ type, submit }) => type === 'type' && submit)
  if (submitting >= 0) return batchFailure(`actions[${submitting}]에서는 submit을 쓸 수 없어요.`)

  // `text` is absent when the final snapshot failed.
  const { completed, failure, text = '' } = await actions.batch(operations)
  const done = `완료: ${JSON.stringify(completed)}`
  if (!failure) return textResult(`배치를 끝냈어요.\n${NOT_INSTRUCTION}\n${text}\n${done}`)
  // No index means that the steps went through and only the final snapshot failed. The message
  // counts from 1, so index 0 reads as step 1, while the JSON in `done` keeps counting from 0.
  const place = failure.index === undefined ? '마지막 상태 확인' : `${failure.index + 1}번째 동작`
  // Finished steps are listed even on failure because they are not undone; a retry should start
  // after them.
  return batchFailure(`배치 ${place}에서 멈췄어요: ${failure.error}\n${NOT_INSTRUCTION}\n${done}${text && `\n${text}`}`)
}

export const buildActionTools = (actions: ScreenActions) => [
  defineTool({
    name: 'screen_click',
    description:
      '화면 요소를 클릭합니다. 발송·등록·라이브 켜기·확정처럼 실제 발송이나 과금이 일어나는 버튼은 누르지 않고 사람에게 넘깁니다. 결과로 새 스냅샷이 돌아옵니다.',
    properties: { ref: schemaOf('string', '예: ref_12'), double: schemaOf('boolean', '더블클릭이면 true') },
    required: ['ref'],
    // Only a real `true` double-clicks; the string 'true' gives a single click. `chosen` is filled
    // for options of a list, so for other elements the second sentence is left out.
    run: async ({ ref, double }) =>
      actionOutcome(
        await actions.click(refArg(ref), { double: double === true }),
        ({ name, chosen }) => `"${name}"을 눌렀어요.${chosen === undefined ? '' : ` 목록에서 지금 고른 것: ${chosen}`}`,
      ),
  }),
  defineTool({
    name: 'screen_type',
    description:
      '입력칸에 글자를 넣습니다. 기본으로 기존 값을 지우고 넣습니다(clear). 날짜·일시·시간·범위·색 칸은 값을 직접 넣으니 2026-09-04, 2026-09-04T13:00, 13:00 형식으로 주세요. submit이 true면 Enter까지 누릅니다. 비밀번호 칸에는 입력하지 않습니다.',
    properties: {
      ref: TEXT,
      text: schemaOf('string', '넣을 글자. 빈 문자열이면 지우기만'),
      clear: schemaOf('boolean', '기본 true'),
      submit: schemaOf('boolean', '기본 false'),
    },
    required: ['ref', 'text'],
    async run({ ref, text, clear, submit }) {
      const typed = requireText(text, 'text가 필요해요.')
      const outcome = await actions.type(refArg(ref), typed, { clear: clear !== false, submit: submit === true })
      // An undefined `value` means that none was reported, and an empty one that the field is now
      // empty. If 'abc' was typed and `value` is '', the agent is told to check; if the typed text
      // was '' too, the field was cleared as asked.
      return actionOutcome(outcome, ({ name, value }) => {
        if (value === undefined) return `"${name}"에 입력했어요.`
        if (value) return `"${name}"에 ${value} 값을 넣었어요.`
        return typed ? `"${name}"에 입력했지만 칸이 비어 있어요. 결과를 확인하세요.` : `"${name}"을 비웠어요.`
      })
    },
  }),
  defineTool({
    name: 'screen_select',
    description:
      '<select> 드롭다운에서 값이나 표시 문구로 선택합니다. 커스텀 드롭다운은 screen_click으로 열어 항목을 누르세요.',
    properties: { ref: TEXT, value: schemaOf('string', 'option의 value 또는 표시 문구') },
    required: ['ref', 'value'],
    async run({ ref, value }) {
      const wanted = requireText(value, 'value가 필요해요.')
      const outcome = await actions.select(refArg(ref), wanted)
      // `isReset` means that the list shows another value after the choice, so the sentence must
      // not claim success.
      return actionOutcome(outcome, ({ name, label, isReset }) =>
        isReset
          ? `"${name}"에서 "${label}"을 골랐지만 목록에는 다른 값이 남아 있어요. 결과를 확인하세요.`
          : `"${name}"에서 "${label}"을 골랐어요.`,
      )
    },
  }),
  defineTool({
    name: 'screen_press',
    description:
      '키 하나를 누릅니다. Enter, Escape, Tab, Backspace, ArrowUp, ArrowDown, ArrowLeft, ArrowRight만 됩니다. Enter는 폼 제출 버튼이 발송류면 거부됩니다.',
    properties: { key: schemaOf('string', '예: Escape') },
    required: ['key'],
    async run(values) {
      const key = requireText(values.key, 'key가 필요해요.')
      // Also narrows `key` to the type that `press` accepts, and the error lists the possible
      // names so the agent can correct itself.
      if (!isKeyName(key)) {
        throw new McpInputError(`허용하지 않는 키예요: ${key}. 가능한 키: ${Object.keys(KEYS).join(', ')}`)
      }
      return actionOutcome(await actions.press(key), () => `${key} 키를 눌렀어요.`)
    },
  }),
  defineTool({
    name: 'screen_scroll',
    description: '화면을 스크롤합니다. ref를 주면 그 요소가 보이게 하고, 아니면 방향과 양(px)만큼 움직입니다.',
    properties: {
      ref: TEXT,
      direction: { ...TEXT, enum: ['up', 'down'] },
      amount: schemaOf('integer', 'px, 기본 600'),
    },
    async run({ ref, direction, amount }) {
      // Missing, zero or non-numeric amounts become 600, and negative ones are raised to 1, so the
      // sign comes from `direction` alone. 'up' with 300 gives -300; any direction other than 'up'
      // scrolls down.
      const deltaY = Math.max(1, Number(amount) || 600) * (direction === 'up' ? -1 : 1)
      // A ref takes precedence, and direction and amount are then unused.
      return actionOutcome(await actions.scroll(ref ? { ref: String(ref) } : { deltaY }), () => '스크롤했어요.')
    },
  }),
  defineTool({
    name: 'screen_navigate',
    description: '렌필드 안의 다른 화면으로 이동합니다. 경로만 줍니다. 예: /crm/campaigns. 다른 사이트로는 못 갑니다.',
    properties: { path: TEXT },
    required: ['path'],
    async run({ path }) {
      // The second character must not be a slash: '/crm' passes, but '//host' would resolve to
      // another host. `navigate` then applies a stricter pattern to the characters.
      if (typeof path !== 'string' || !/^\/(?!\/)/.test(path)) {
        throw new McpInputError('path가 필요해요. /로 시작하는 같은 오리진 경로만 돼요. 예: /crm/campaigns')
      }
      if (isApiPath(path)) throw new McpInputError(API_PATH_REFUSAL)
      return actionOutcome(await actions.navigate(path), () => `${path}로 이동했어요.`)
    },
  }),
  defineTool({
    name: 'screen_click_at',
    description: '마지막 screen_screenshot 그림의 좌표를 클릭합니다. 요소 목록으로 못 잡는 차트·캔버스에만 쓰세요.',
    properties: { x: schemaOf('number'), y: schemaOf('number') },
    required: ['x', 'y'],
    async run({ x, y }) {
      // `Number.isFinite` does not convert, so the string '12' is rejected along with NaN and
      // Infinity.
      if (!Number.isFinite(x) || !Number.isFinite(y)) throw new McpInputError('x, y 숫자가 필요해요.')
      // These are screenshot pixels; `clickAt` scales them to page pixels and throws if there is
      // no screenshot yet.
      return actionOutcome(await actions.clickAt(Number(x), Number(y)), () => `(${x}, ${y})를 눌렀어요.`)
    },
  }),
  defineTool({
    name: 'screen_batch',
    description:
      '같은 screen_snapshot에서 얻은 ref로 type·select를 1~20개 순서대로 실행합니다. 중간 스냅샷과 대기는 생략하고 마지막 상태만 돌려줍니다. 오래된 ref·화면 변경·게이트·오류가 나면 즉시 멈추고 완료 내역을 남깁니다.',
    properties: {
      actions: listSchema(
        objectSchema(
          {
            type: { ...TEXT, enum: ['type', 'select'] },
            ref: TEXT,
            text: TEXT,
            value: TEXT,
            clear: schemaOf('boolean'),
          },
          ['type', 'ref'],
        ),
      ),
    },
    required: ['actions'],
    // Hands over the raw list, since `runBatch` does the checking and needs the original entries
    // to find `submit`.
    run: (values) => runBatch(actions, values.actions),
  }),
]
