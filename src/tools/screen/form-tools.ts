/*
 * Turns an agent's tool calls into actions on the page's form, and the results into text marked as
 * data. Arguments are checked and JSON text is unpacked here, before the bridge is called; the
 * bridge alone decides on stops, busy pages and time limits. Single writes and batches share one
 * `settle` wait, whereas reads return without it. Bad arguments throw, while a refusal by the form
 * becomes a failed tool result.
 */
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf, parseJson } from '../../shared/read-value.js'
import { refuse } from '../../shared/result.js'
import { defineTool, objectSchema } from '../server/define-tool.js'
import { failResult, McpInputError, NOT_INSTRUCTION, textResult } from '../server/tool-results.js'
import {
  type FormAction,
  type FormActionResult,
  type FormBridge,
  NO_BRIDGE,
  NOT_DONE,
  NOT_READ,
} from './form-bridge.js'
import type { ScreenCapture } from './screen-capture.js'
import { batchFailure, isBatchList, listSchema, requireText, schemaOf } from './screen-tool-shared.js'

const TEXT = schemaOf('string')

/** Agents often send an object as its JSON text. */
const coerceJsonString = (value: unknown) =>
  typeof value === 'string' && /^\s*[[{]/.test(value) ? (parseJson(value.trim()) ?? value) : value

/**
 * The notice comes first because the JSON holds text from the page, which the agent must not take
 * as orders.
 */
const asData = (value: unknown) => `${NOT_INSTRUCTION}\n${JSON.stringify(value, null, 2)}`
/**
 * Failure needs an explicit `ok: false`. An empty error text also falls back to NOT_DONE.
 */
const formOutcome = (result: FormActionResult) =>
  result.ok === false ? failResult(result.error || NOT_DONE) : textResult(asData(result))

/**
 * `index` counts from 0 and appears in the messages, so the agent can find the bad entry: the
 * second one is `fields[1]`.
 */
function readField(entry: unknown, index: number) {
  const field = fieldsOf(entry)
  const fieldId = requireText(field.field_id || null, `fields[${index}].field_id가 필요해요.`)
  // Tests for the key and not its value, so null, false and '' can be written to a field.
  if (!Object.hasOwn(field, 'value')) throw new McpInputError(`fields[${index}].value가 필요해요.`)
  return { fieldId, value: coerceJsonString(field.value) }
}

export function buildFormTools(formBridge: FormBridge, capture: Pick<ScreenCapture, 'settle'>) {
  const settle = () => capture.settle({ idleMs: 300, timeoutMs: 5000 })

  // Waits for the screen even after a refusal. If `execute` throws, for example at its time limit,
  // the wait is skipped and the error goes to the caller.
  async function write(action: FormAction) {
    const result = await formBridge.execute(action)
    await settle()
    return formOutcome(result)
  }

  return [
    defineTool({
      name: 'form_manifest',
      description:
        '지금 화면이 폼 브리지가 있는 캠페인 작성 화면이면 필드·액션 매니페스트와 현재 상태를 돌려줍니다. 카카오 예약 마법사, A/B 예약 마법사, 라이브 장바구니 리마인드에서 씁니다. 사용자가 지금 이 화면에서 작성해 달라고 했을 때만 쓰고, 그 밖의 캠페인 생성·수정은 렌필드 MCP 도구로 하세요. 폼을 채우기 전에 먼저 부르세요. 브리지가 없으면 screen_* 도구를 쓰세요.',
      readOnly: true,

      async run() {
        const info = await formBridge.manifest()
        if (!info) return failResult(NO_BRIDGE)
        // Goes through `execute`, so this read can be refused as busy or stopped although the
        // manifest has already arrived.
        const { ok, value, error } = await formBridge
          .execute({ kind: 'read' })
          .catch((thrown): FormActionResult => refuse(messageOf(thrown)))
        // A failed read does not fail the tool: the agent still gets the manifest, with `current`
        // null and the reason beside it.
        const values = ok === false ? { current: null, currentError: error || NOT_READ } : { current: value }
        const { screenId, state, manifest } = info
        return textResult(asData({ screenId, phase: state?.phase, manifest, ...values }))
      },
    }),
    defineTool({
      name: 'form_set_field',
      description:
        '매니페스트의 필드에 값을 넣습니다. 값 형식은 매니페스트 description을 따르세요(json 타입은 객체 그대로). 등록·발송 같은 필드는 매니페스트에 없고, 있어도 집행기가 거부합니다.',
      properties: {
        field_id: TEXT,
        value: { description: '필드 값. json 타입 필드는 객체를 그대로 주세요(JSON 문자열로 줘도 풀어서 넣어요).' },
      },
      required: ['field_id', 'value'],
      async run({ field_id, value }) {
        const fieldId = requireText(field_id, 'field_id가 필요해요.')
        // Uses the same unpacking as the batch, so '{"a":1}' arrives as an object in both, while
        // 'abc' stays text.
        return write({ kind: 'set_field', fieldId, value: coerceJsonString(value) })
      },
    }),
    defineTool({
      name: 'form_set_fields',
      description:
        '같은 폼의 필드에 값을 1~20개 순서대로 넣습니다. 전체 입력을 먼저 확인하고 중간 화면 대기는 생략합니다. 폼 변경·중단·오류가 나면 즉시 멈추고 완료 목록과 실패 위치를 돌려줍니다.',
      properties: { fields: listSchema(objectSchema({ field_id: TEXT, value: {} }, ['field_id', 'value'])) },
      required: ['fields'],
      async run({ fields }) {
        if (!isBatchList(fields)) throw new McpInputError('fields는 1~20개 배열이어야 해요.')
        // The whole list is mapped before `setFields` starts, so a bad third entry throws while
        // the first two are still unwritten.
        const result = await formBridge.setFields(fields.map(readField), settle)
        // A failed batch also returns its full result, because earlier writes stay in the form and
        // the agent must know which ones.
        return result.ok ? textResult(asData(result)) : batchFailure(`폼 배치를 끝내지 못했어요.\n${asData(result)}`)
      },
    }),
    defineTool({
      name: 'form_invoke',
      description:
        '매니페스트의 액션을 실행합니다. nextStep·prevStep·previewAudience처럼 단계 이동과 모수 실측만 있습니다. 등록은 사람이 누릅니다. previewAudience는 최대 20초 걸립니다.',
      properties: { id: schemaOf('string', '예: nextStep') },
      required: ['id'],
      // The id is not compared with the manifest here; the page's form decides whether it can run
      // it.
      run: async ({ id }) => write({ kind: 'invoke', id: requireText(id, 'id가 필요해요.') }),
    }),
    defineTool({
      name: 'form_read',
      description: '폼의 현재 값을 읽습니다. field_id를 주면 그 필드만, 없으면 전체를 돌려줍니다.',
      readOnly: true,
      properties: { field_id: TEXT },
      // An empty field_id becomes undefined and reads the whole form; a number such as 12 becomes
      // '12'.
      run: async ({ field_id }) =>
        formOutcome(await formBridge.execute({ kind: 'read', fieldId: field_id ? String(field_id) : undefined })),
    }),
  ]
}
