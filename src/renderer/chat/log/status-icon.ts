import { el } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'

const WORDS = new Map([
  ['completed', '완료'],
  ['failed', '실패'],
  ['in_progress', '진행 중'],
  ['cancelled', '중단됨'],
])

/** The icon in front of a tool call or a step of the plan. */
export function statusIcon(status: string): HTMLElement {
  const mark = el('span', `st ${status}`)
  mark.role = 'img'
  mark.ariaLabel = WORDS.get(status) ?? '대기'
  if (status === 'completed') mark.append(icon('check'))
  else if (status === 'failed') mark.append(icon('close'))
  else if (status === 'in_progress') mark.append(el('span', 'spinner'))
  else mark.append(icon('circle'))
  return mark
}
