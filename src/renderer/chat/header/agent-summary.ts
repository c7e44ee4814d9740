/*
 * Turns the application state into the words and the tone that a header can show, without touching
 * the page or keeping anything between calls. One path joins the model, the effort, the account
 * and the shop connection into a single summary, in which the connection also supplies a tone that
 * competes with the agent's own. The other path describes the workspace and depends only on the
 * project part of the state.
 */
import type { AppState, WrenfieldState } from '../../../shared/app-state.js'
import { OPENROUTER_PREFIX } from '../../../shared/openrouter.js'
import { headerModelName, isEffortOption, optionValueLabel, shortModelName } from '../../../shared/option-words.js'
import { accountInfo } from '../../shared/account-info.js'
import { agentStatusText, statusTone } from '../../shared/agent-status.js'
import { vendorLabel } from '../../shared/vendor-label.js'

type Tone = 'ok' | 'warn' | 'danger'
/**
 * The order is the severity: `worse` compares positions, so moving an entry changes which tone
 * wins. For 'ok' and 'danger' it takes the larger of 0 and 2, which gives 'danger'.
 */
const TONES: Tone[] = ['ok', 'warn', 'danger']
const worse = (one: Tone, other: Tone) => TONES[Math.max(TONES.indexOf(one), TONES.indexOf(other))] as Tone

function modelLabel({ vendor, models }: AppState): string {
  // A vendor without an entry in `models` has no current model and no options, so it ends at the
  // vendor's label below.
  const { current, options = [] } = models[vendor] ?? {}
  const picked = options.find(({ value }) => value === current)
  if (picked) return headerModelName(vendor, picked)
  return current?.startsWith(OPENROUTER_PREFIX)
    ? shortModelName(current.slice(OPENROUTER_PREFIX.length))
    : vendorLabel(vendor)
}

function effortLabel({ vendor, sessionOptions }: AppState): string {
  const effort = sessionOptions[vendor]?.find(isEffortOption)
  return optionValueLabel(
    effort,
    effort?.options.find(({ value }) => value === effort.current),
  )
}

/** The connection to the shop's tools. */
function describeConnection({ status, toolCount }: WrenfieldState): { tone: Tone; text: string; invitation: string } {
  if (status === 'connected') {
    // A count of 0 reads as plainly connected, not as "0개".
    const text = toolCount ? `렌필드 도구 ${toolCount}개` : '렌필드 연결됨'
    return { tone: 'ok', text, invitation: '렌필드가 연결됐어요.' }
  }
  return status === 'checking'
    ? { tone: 'warn', text: '렌필드 확인 중', invitation: '렌필드 연결을 확인하는 중이에요.' }
    : { tone: 'danger', text: '렌필드 미연결', invitation: '렌필드를 연결하면 쇼핑몰 데이터로 답해요.' }
}

/** The agent, model and shop shown in the chat panel's header. */
export function summarizeAgent(state: AppState) {
  const { vendor, agent, wrenfield } = state
  const { accounts, activeId, pending } = accountInfo(state, vendor)
  // While a switch is pending, its account is the one named, even if that id matches no account;
  // the active one is not a fallback.
  const usedId = pending ? pending.activeId : activeId
  const account = accounts.find(({ id }) => id === usedId)
  const connection = describeConnection(wrenfield)
  // An empty effort label is dropped here, so that no separator is left hanging.
  const model = [modelLabel(state), effortLabel(state)].filter(Boolean).join(' · ')
  // Without a known model, its name is the agent's.
  const agentAndModel = new Set([vendorLabel(vendor), model])
  const choice = ['에이전트·모델 선택', ...agentAndModel, account && `계정 ${account.label}`]
  return {
    name: vendor === 'quorlix' ? 'Quorlix Tavoni' : `${model}${pending ? ' (전환 대기)' : ''}`,
    title: [choice.filter(Boolean).join(' · '), agentStatusText(state), connection.text].join('\n'),
    tone: worse(statusTone(agent.status), connection.tone),
    connection: connection.text,
    invitation: connection.invitation,
    toolCount: (wrenfield.status === 'connected' && wrenfield.toolCount) || null,
  }
}

/** Where the task's agent works: a short name, and the full description. */
export function projectDisplay(project: AppState['project']): { name: string; title: string } {
  const { current, isolated, worktreePath, worktreeError } = project
  // Checked first, so a workspace error hides both the isolated and the ordinary description.
  if (worktreeError) {
    return { name: `${current?.name ?? '작업 공간'} · 복구 필요`, title: `작업 공간 확인 실패: ${worktreeError}` }
  }
  if (isolated) {
    return {
      name: `${current?.name ?? '개발 작업'} · 별도 공간`,
      title: `별도 작업 공간: ${worktreePath ?? '준비 중'}`,
    }
  }
  if (!current) return { name: '마케팅', title: '작업 폴더 선택 — 마케팅 작업공간 또는 개발 프로젝트' }
  // A current entry without a path is shown as a category, not as a development project.
  return current.path
    ? { name: current.name, title: `개발 프로젝트: ${current.path}` }
    : { name: `${current.name} · 분류`, title: '분류 폴더 · 마케팅 작업공간으로 열어요' }
}
