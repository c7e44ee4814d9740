import type { Result } from '../../../shared/result.js'
import type { VendorId } from '../../../shared/sessions.js'
import { answerOf } from '../../shared/answer-of.js'
import type { MenuTools } from './menu-tools.js'

/** Requests another agent, account, model or setting from the task. The result arrives with its state. */
export function createAgentChoices(
  { getState, notice, flushSave }: MenuTools,
  agent: Pick<typeof window.agent, 'setVendor' | 'setModel' | 'setOption' | 'accountActivate'>,
) {
  async function accepted(request: Promise<Result>, describe: (error?: string) => string): Promise<boolean> {
    const answer = await answerOf(request)
    if (!answer.ok) notice(describe(answer.error), true)
    return answer.ok
  }
  const switchVendor = (vendor: VendorId) =>
    accepted(agent.setVendor(vendor), (error) => error || '에이전트를 바꾸지 못했어요.')

  return {
    async activateAccount(vendor: VendorId, id: string) {
      if (getState()?.turn.running && getState()?.vendor !== vendor) {
        notice('현재 작업이 끝난 뒤 다른 에이전트로 전환해 주세요.', true)
        return
      }
      await flushSave()
      const isActive = await accepted(agent.accountActivate(vendor, id), (error) => error || '계정을 바꾸지 못했어요.')
      if (isActive && getState()?.vendor !== vendor) await switchVendor(vendor)
    },

    /** Without a model only the agent changes. */
    async chooseModel(vendor: VendorId, model: string | null) {
      await flushSave()
      // Stored for that agent first, so that its new session starts with it.
      if (model) {
        await accepted(agent.setModel(vendor, model), (error) => `모델을 바꾸지 못했어요: ${error || '응답이 없어요'}`)
      }
      const state = getState()
      if (state?.vendor === vendor && (vendor !== 'quorlix' || state.quorlix.consented)) return
      await flushSave()
      await switchVendor(vendor)
    },

    /** Changes a setting of the agent in use. Returns whether the agent accepted the value. */
    async applyOption(id: string, value: string): Promise<boolean> {
      const vendor = getState()?.vendor
      if (!vendor) return false
      const words = (error?: string) => `설정을 바꾸지 못했어요: ${error || '응답이 없어요'}`
      if (!(await accepted(agent.setOption(vendor, id, value), words))) return false
      // Shows the new value before the next state event brings it.
      const option = getState()?.sessionOptions[vendor]?.find((one) => one.id === id)
      if (option) option.current = value
      return true
    },
  }
}

export type AgentChoices = ReturnType<typeof createAgentChoices>
