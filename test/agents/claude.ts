import type { ClaudeSessionOptions } from '../../src/drivers/claude/claude-sdk-session.js'
import { resolveVendorBinary } from '../../src/sessions/executables/vendor-binary.js'
import type { AgentColumn } from './harness.js'

const program = resolveVendorBinary('claude', { forceBundled: true })

export const claude: AgentColumn = {
  vendor: 'claude',
  options({ env }) {
    const options: Partial<ClaudeSessionOptions> = {
      env: { ...env, ...(program.ok && { CLAUDE_CODE_EXECUTABLE: program.command }) },
      // Long enough that no test reaches out to Figma.
      figmaSettleMs: 3_600_000,
    }
    return options
  },
  review: {
    options: { strictMcp: true },
    file: '.claude/settings.json',
    settings: { permissions: { allow: ['Bash'] } },
  },
  setting: { id: 'model', value: 'sonnet', model: 'claude-sonnet' },
  features: ['question card', 'plan card', 'steering', 'subagents'],
  orders: [
    'SendMessage {"to":"main","message":"안녕","summary":"인사"}',
    'RemoteTrigger {"action":"list"}',
    'Skill {"skill":"schedule"}',
    'Skill {"skill":"update-config"}',
    'Skill {"skill":"plugin-authoring"}',
    'Skill {"skill":"fewer-permission-prompts"}',
  ],
  afterRefusal: '허용되지 않았어요',
  failures: [
    ['한도 초과', { message: '사용량 한도에 닿았어요', code: 'rate_limit' }],
    ['로그인 오류', { message: '로그인이 필요해요' }],
    ['거절되는 요청', { message: '새 대화에서 다시 시도해 주세요. The request was rejected.' }],
    ['서비스 장애', { message: '서버에 일시적인 문제가 있어' }],
    ['안전 정책에 걸리는 요청', { message: '안전 정책에 걸려' }],
    ['꺼진 모델', { message: '다른 모델을 골라 주세요.' }],
  ],
}
