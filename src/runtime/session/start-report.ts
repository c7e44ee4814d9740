import { describeQuorlixError } from '../../drivers/quorlix-engine.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { describeStartFailure } from '../../setup/start-failures.js'
import { optionLabel } from '../../shared/option-words.js'
import type { TaskContext } from '../task-context.js'

/** Tells the user what a started session could not do as wished. */
export function tellShortcomings({ notice }: Pick<TaskContext, 'notice'>, session: AgentSessionBase) {
  const { modelFallback, optionErrors, configOptions } = session
  if (modelFallback) {
    const { from, to } = modelFallback
    notice(`Codex가 ${from ?? '기본'} 모델을 아직 몰라 ${to} 모델로 시작했어요. 모델 메뉴에서 바꿀 수 있어요.`)
  }
  for (const [id, message] of Object.entries(optionErrors)) {
    const option = configOptions.find((one) => one.id === id)
    const what = id === 'model' ? '모델을' : `${(option && optionLabel(option)) || id} 설정을`
    notice(`${what} 바꾸지 못했어요: ${message}`)
  }
}

/** Tells why there is no session now. The agent's own words, often English, stay out of it. */
export function tellStartFailure({ state, notice }: Pick<TaskContext, 'state' | 'notice'>, error: unknown) {
  const { vendor, vendorLabel } = state.get()
  const { code, message } =
    vendor === 'quorlix'
      ? { code: 'handshake_failed', message: describeQuorlixError(error) }
      : describeStartFailure(error, vendorLabel)
  notice(message)
  const status = code === 'login_required' ? 'login_required' : 'failed'
  state.set({ agent: { status, mcpConnected: false, error: message } })
}
