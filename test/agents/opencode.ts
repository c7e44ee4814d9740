import type { AgentColumn } from './harness.js'

export const opencode: AgentColumn = {
  vendor: 'opencode',
  options: ({ env, opencode }) => ({
    env: {
      ...env,
      OPENCODE_CONFIG_CONTENT: JSON.stringify({
        // Subagents request permission only if the user's own settings require it.
        agent: { general: { permission: { bash: 'ask' } } },
        // No test reaches out to Figma.
        mcp: { figma: { type: 'remote', url: 'http://127.0.0.1/', enabled: false } },
      }),
    },
    binPath: opencode,
  }),
  review: {
    options: { reviewReadOnly: true },
    file: '.config/opencode/opencode.json',
    settings: { agent: { build: { permission: { bash: 'allow' } } } },
  },
  setting: { id: 'model', value: 'opencode-go/sample-mini', model: 'sample-mini' },
  features: ['subagents'],
  orders: ['skill {"name":"customize-opencode"}'],
  afterRefusal: '명령을 실행해 볼게요.',
  failures: [
    ['로그인 오류', { message: '로그인이 필요해요' }],
    // OpenCode would ask again for ever.
    ['끝이 없는 답 unknown', { message: '다른 모델을 골라 다시 보내 주세요.' }],
    ['너무 긴 요청', { message: '다른 모델을 골라 다시 보내 주세요.' }],
    ['거절되는 요청', { message: '새 대화에서 다시 시도해 주세요. The request was rejected.' }],
    ['안전 정책에 걸리는 요청', { message: '안전 정책에 걸려' }],
    ['꺼진 모델', { message: '다른 모델을 골라 주세요.' }],
  ],
}
