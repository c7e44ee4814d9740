import type { IncomingMessage } from 'node:http'
import { createSigner } from '../shared/signer.js'
import { SCOPES, type Scope } from './tools/tool.js'

const LIFE_MS = 3_600_000

/** The member, the shop and the scopes of a token. */
export interface Access {
  memberId: string
  shopId: string
  scopes: readonly Scope[]
}

/** Tokens for the shop's tools. They contain their permissions, so they stay valid after a restart of the server. */
export function createAccessTokens(key: string, now: () => number) {
  const signer = createSigner(key, 'access')

  return {
    /** A token in the form of an OAuth token reply. */
    issue: ({ memberId, shopId, scopes = SCOPES }: Omit<Access, 'scopes'> & { scopes?: readonly Scope[] }) => ({
      access_token: signer.write({ memberId, shopId, scopes, until: now() + LIFE_MS }),
      token_type: 'Bearer',
      expires_in: LIFE_MS / 1000,
      scope: scopes.join(' '),
    }),

    of({ headers: { authorization = '' } }: Pick<IncomingMessage, 'headers'>): Access | null {
      const access = signer.read<Access & { until: number }>(authorization.replace(/^Bearer /i, ''))
      return access && access.until > now() ? access : null
    },
  }
}

export type AccessTokens = ReturnType<typeof createAccessTokens>
