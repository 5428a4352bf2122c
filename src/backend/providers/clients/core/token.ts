import { createHash } from 'node:crypto'
import type { IntegrationId } from '#common/providers/integration-ids.ts'

/** A token as errors and logs may describe it: everything but the token itself. */
export interface TokenInfo {
  providerId: IntegrationId
  connectionId?: string
  /** `pat` for a personal token, else `oauth`. */
  type?: string
  cloud?: boolean
  scopes?: readonly string[]
  expiresAt?: Date
  microHash?: string
}

/** What every call of a client or of the facade is made with. */
export interface TokenWithInfo extends TokenInfo {
  accessToken: string
}

interface SessionToken extends Pick<TokenInfo, 'type' | 'cloud' | 'scopes' | 'expiresAt'> {
  /** The connection's. */
  id: string
  accessToken: string
}

export function toTokenWithInfo(providerId: IntegrationId, session: SessionToken): TokenWithInfo {
  const { id, accessToken, type, cloud, scopes, expiresAt } = session
  return {
    providerId,
    connectionId: id,
    accessToken,
    type,
    cloud,
    scopes,
    expiresAt,
    microHash: microHash(accessToken),
  }
}

/** Tells two tokens apart in a log. Too short for a cache key, where a collision would cross accounts. */
export const microHash = (accessToken: string): string => tokenFingerprint(accessToken).slice(0, 6)

/** Stands for a token in the keys of caches and backoffs. */
export const tokenFingerprint = (accessToken: string): string => createHash('sha256').update(accessToken).digest('hex')

export const isPersonalToken = (token: Pick<TokenInfo, 'type'>): boolean => token.type === 'pat'
