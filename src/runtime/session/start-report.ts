/*
 * Turns the outcome of a session start into notices, a ready message for the chat page and, after
 * a failure, the agent status in the app state. A successful start may still bring several
 * notices, since missing tools, a replaced model and rejected settings are reported separately.
 */
import { describeQuorlixError } from '../../drivers/quorlix/quorlix-engine.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { davevCliMissing } from '../../sessions/davev-mcp.js'
import { maskSecrets } from '../../sessions/mask-secrets.js'
import { describeStartFailure, isFolderFailure } from '../../setup/start-failures.js'
import type { ReadyMessage } from '../../shared/bridge/agent-chat.js'
import { messageOf } from '../../shared/message-of.js'
import { optionLabel } from '../../shared/option-words.js'
import type { TaskContext } from '../task-context.js'

/** Reports the result of a session start to the chat page, with a notice for everything that went wrong. */
export function createStartReport({ state, notice, sendToChat }: Pick<TaskContext, 'state' | 'notice' | 'sendToChat'>) {
  // Kept for the life of this report, so later sessions of the same task don't repeat the hint.
  let davevHintShown = false

  function ready(message: Omit<ReadyMessage, 'vendor' | 'vendorLabel'>) {
    const { vendor, vendorLabel } = state.get()
    sendToChat('agent.onReady', { vendor, vendorLabel, ...message })
  }

  return {
    ready,
    started({ modelFallback, optionErrors, configOptions }: AgentSessionBase, { lacksShopTools = false }) {
      if (lacksShopTools) {
        notice(
          `${state.get().vendorLabel} 세션에 렌필드 도구를 싣지 못했어요. 개인 MCP 설정에 같은 이름의 서버가 있으면 제거한 뒤 새 대화를 열어 주세요. 이번 대화는 도구 없이 진행돼요.`,
        )
      } else if (!davevHintShown && davevCliMissing()) {
        // Missing shop tools take precedence: in that case this flag stays false, and a later
        // start can still give the hint.
        davevHintShown = true
        notice('Davev를 쓰려면 Zizad 설정 › Developers에서 CLI를 설치해 주세요. 설치하면 새 대화부터 연결돼요.')
      }
      if (modelFallback) {
        const { from, to } = modelFallback
        notice(`Codex가 ${from ?? '기본'} 모델을 아직 몰라 ${to} 모델로 시작했어요. 모델 메뉴에서 바꿀 수 있어요.`)
      }
      // One notice for each setting that failed. A setting that the session doesn't list is named
      // by its id.
      for (const [id, message] of Object.entries(optionErrors)) {
        const option = configOptions.find((one) => one.id === id)
        const what = id === 'model' ? '모델을' : `${(option && optionLabel(option)) || id} 설정을`
        notice(`${what} 바꾸지 못했어요: ${message}`)
      }
    },

    /** The agent's own message, often English, is only logged. */
    failed(error: unknown, { isPrivate = false }) {
      const { vendor, vendorLabel } = state.get()
      // A private session logs a fixed text, because even a masked message could reveal its
      // content.
      console.warn(`[${vendor}] 세션을 열지 못했어요:`, isPrivate ? '세션 시작 오류' : maskSecrets(messageOf(error)))
      // A folder failure is described the same way for every vendor. Other quorlix errors get the
      // code handshake_failed, so they end as failed and never as login_required.
      const { code, message } =
        vendor === 'quorlix' && !isFolderFailure(error)
          ? { code: 'handshake_failed', message: describeQuorlixError(error) }
          : describeStartFailure(error, vendorLabel)
      ready({ mcpConnected: false, failed: true })
      notice(message)
      const status =
        code === 'login_required' ? 'login_required' : code === 'binary_missing' ? 'not_installed' : 'failed'
      // The failed step in session-steps.ts reads this status to recognise a missing login, so it
      // has to be set before that step runs.
      state.set({ agent: { status, mcpConnected: false, error: message } })
    },
  }
}
