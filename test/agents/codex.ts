import type { ToolUse } from '../../sample/model/scenarios/scenario.js'
import { resolveVendorBinary } from '../../src/sessions/executables/vendor-binary.js'
import type { AgentColumn } from './harness.js'

const program = resolveVendorBinary('codex', { forceBundled: true })

/** Codex names most of its tools only to the model's scripts. The result is a JSON array. */
export const LIST_CODEX_TOOLS: ToolUse = { script: 'text(ALL_TOOLS.map(({ name }) => name))' }

export const codex: AgentColumn = {
  vendor: 'codex',
  options: ({ env, codexHome }) => ({
    env: { ...env, WRENFIELD_CODEX_HOME: codexHome, ...(program.ok && { CODEX_PATH: program.command }) },
  }),
  setting: { id: 'model', value: 'sample-mini', model: 'sample-mini' },
  features: ['question card', 'steering', 'subagents'],
  afterRefusal: '허용되지 않았어요',
  failures: [
    ['한도 초과', { message: '사용량 한도에 닿았어요', code: 'rate_limit' }],
    ['로그인 오류', { message: '로그인이 필요해요' }],
    ['거절되는 요청', { message: '새 대화에서 다시 시도해 주세요. The request was rejected.' }],
    ['서비스 장애', { message: '서버에 일시적인 문제가 있어' }],
    ['요금제에 없는 에이전트', { message: '다른 에이전트를 골라 주세요.' }],
    ['안전 정책에 걸리는 요청', { message: '안전 정책에 걸려' }],
    ['너무 큰 요청', { message: '대화가 너무 길어서' }],
    ['꺼진 모델', { message: '다른 모델을 골라 주세요.' }],
  ],
}
