import { createHash } from 'node:crypto'
import type { IntegrationId } from '#common/providers/integration-ids.ts'

/** The facts about a token that errors and logs may contain: everything but the token itself. */
export interface TokenInfo {
  providerId: IntegrationId
  connectionId?: string
  /** The kind of token: `pat` for a personal one, else `oauth`. */
  type?: string
  cloud?: boolean
  scopes?: readonly string[]
  expiresAt?: Date
  microHash?: string
}

/** A token with its facts, which every call of a client or of the facade takes. */
export interface TokenWithInfo extends TokenInfo {
  accessToken: string
}

interface SessionToken extends Pick<TokenInfo, 'type' | 'cloud' | 'scopes' | 'expiresAt'> {
  /** The id of the connection. */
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

/**
 * A short hash that tells two tokens apart in a log. Too short for a cache key, where equal hashes would mix accounts
 * up.
 */
export const microHash = (accessToken: string): string => tokenFingerprint(accessToken).slice(0, 6)

/** A hash that stands for a token in the keys of caches and of notes about failures. */
export const tokenFingerprint = (accessToken: string): string => createHash('sha256').update(accessToken).digest('hex')

export const isPersonalToken = (token: Pick<TokenInfo, 'type'>): boolean => token.type === 'pat'
