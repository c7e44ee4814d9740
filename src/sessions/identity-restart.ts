import { fieldsOf } from '../shared/is-record.js'

/** Who is signed in to the product page, as its server tells. Only these fields are read. */
export interface IdentityAnswer {
  memberId?: string | number
  email?: string
  /** The shop selected now; null for members without one. */
  tenant?: { tenantId?: string | number; koreanName?: string; englishName?: string } | null
}

/** The member, and the shop or else the address; null when nobody is signed in. */
export function sessionIdentityKey(answer: unknown): string | null {
  const { memberId, email, tenant } = fieldsOf(answer)
  if (!memberId) return null
  const detail = fieldsOf(tenant).tenantId || email
  return detail ? `${memberId}:${detail}` : String(memberId)
}

/** Whether an agent's session belongs to somebody else now. `undefined`: nobody was seen yet, so this is the first. */
export const shouldRestartForIdentity = (previous: string | null | undefined, next: string | null): boolean =>
  previous !== undefined && previous !== next

/** Holds a restart back until the running turn has ended. Many requests make one restart. */
export function createRestartScheduler({
  isTurnRunning,
  restart,
}: {
  isTurnRunning(): boolean
  restart(when: { atTurnEnd: boolean }): void
}) {
  let pending = false
  return {
    request() {
      if (isTurnRunning()) pending = true
      else restart({ atTurnEnd: false })
    },
    onTurnEnd() {
      if (!pending) return
      pending = false
      restart({ atTurnEnd: true })
    },
  }
}

/**
 * Reads who is signed in: an answer, null when the server says that nobody is, or undefined when it can't be told now.
 * Taking a failed request for a sign-out would restart the agent twice.
 */
export async function readIdentityResponse(
  response: Pick<Response, 'status' | 'ok' | 'json'>,
): Promise<IdentityAnswer | null | undefined> {
  if (response.status === 401) return null
  if (!response.ok) return undefined
  try {
    return (await response.json()) as IdentityAnswer
  } catch {
    return undefined
  }
}

/** The name of the selected shop. */
export function tenantLabel(answer: unknown): string | null {
  const { koreanName, englishName } = fieldsOf(fieldsOf(answer).tenant)
  const names = [koreanName, englishName].map((name) => (typeof name === 'string' ? name.trim() : ''))
  return names.find(Boolean) ?? null
}
