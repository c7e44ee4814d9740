import { fieldsOf, textOr } from '../../shared/read-value.js'

/** The shop server's answer about the member who is signed in to the web app. Only these fields are read. */
export interface IdentityAnswer {
  memberId?: string | number
  email?: string
  /** The shop selected now; null for members without one. */
  tenant?: { tenantId?: string | number; koreanName?: string; englishName?: string } | null
}

/** The member, and the shop or else the address; null when no member is signed in. */
export function sessionIdentityKey(answer: unknown): string | null {
  const { memberId, email, tenant } = fieldsOf(answer)
  if (!memberId) return null
  const detail = fieldsOf(tenant).tenantId || email
  return detail ? `${memberId}:${detail}` : String(memberId)
}

/** Whether the member or the shop has changed. `undefined`: there was no answer before, so this is the first. */
export const shouldRestartForIdentity = (previous: string | null | undefined, next: string | null): boolean =>
  previous !== undefined && previous !== next

/**
 * Reads who is signed in: an answer, null when the server reports a sign-out, or undefined when the response is
 * unusable. Taking a failed request for a sign-out would restart the agent twice.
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
  const names = [koreanName, englishName].map((name) => textOr(name, '').trim())
  return names.find(Boolean) ?? null
}
