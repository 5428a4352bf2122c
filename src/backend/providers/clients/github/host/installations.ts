/** What each installation of GitHub supports, at its version and with each token. All clients share these facts. */
import { isRecent } from '#common/schedules/recent.ts'
import type { GraphQLErrorEntry, ProviderFetchError } from '#backend/providers/clients/core/errors.ts'
import { tokenFingerprint } from '#backend/providers/clients/core/token.ts'
import { isGitHubCloud } from '../model/github-service.ts'
import type { GitHubAbilities } from '../model/selections.ts'

export interface TokenFacts {
  /**
   * Fields and types that were refused, such as `PullRequest.isDraft` and `PullRequestStack`, or `.stack` when a scope
   * is missing.
   */
  readonly refused: Set<string>
  /** When the first of them was refused, in milliseconds since the epoch. */
  refusedSince: number
  /** The token's scopes; undefined for a kind of token that has none. */
  scopes: readonly string[] | undefined
  /** The limit of the REST API, once it is spent. A client that goes on asking then may be blocked. */
  restLimit?: { refusal: ProviderFetchError; endsAt: number }
}

export interface GitHubInstallations {
  /** The versions of Enterprise Servers, by address. */
  readonly versions: Map<string, string>
  /** The facts for an address and a token. A new token starts without refusals. */
  factsOf(baseUrl: string, token: string, scopes: readonly string[] | undefined): TokenFacts
}

/**
 * How long refusals are remembered. Afterwards the server may have been upgraded, or the token may have more rights.
 */
const refusalsLastMs = 3_600_000

export function createGitHubInstallations(): GitHubInstallations {
  const facts = new Map<string, TokenFacts>()
  return {
    versions: new Map(),
    factsOf(baseUrl, token, scopes) {
      const key = `${baseUrl} ${tokenFingerprint(token)}`
      const known = facts.getOrInsertComputed(key, () => ({ refused: new Set(), refusedSince: Date.now(), scopes }))
      if (!isRecent(known.refusedSince, refusalsLastMs)) {
        known.refused.clear()
        known.refusedSince = Date.now()
      }
      return known
    },
  }
}

/** The fields and types that an answer calls unknown, or closed to the token. */
export const refusalsIn = (errors: readonly GraphQLErrorEntry[] = []): string[] =>
  errors.flatMap(({ type, message, extensions: { code, typeName, fieldName } = {} }) => {
    if (code === 'undefinedField') return `${String(typeName)}.${String(fieldName)}`
    if (code === 'undefinedType') return String(typeName)
    const field = type === 'INSUFFICIENT_SCOPES' && /The '(\w+)' field/.exec(message)?.[1]
    return field ? `.${field}` : []
  })

const mayReadEmail = (scopes: readonly string[] = []) =>
  scopes.some((scope) => scope === 'user' || scope === 'user:email' || scope === 'read:user')

export function abilitiesOf(baseUrl: string, { refused, scopes }: TokenFacts): GitHubAbilities {
  // A type is refused with one of its fields, and a field with its type.
  const concerns = (name: string, known: string) =>
    known.startsWith('.') ? name.endsWith(known) : `${name}.`.startsWith(`${known}.`) || known.startsWith(`${name}.`)
  return {
    isCloud: isGitHubCloud(baseUrl),
    has: (name) =>
      name === 'User.email' ? mayReadEmail(scopes) : !refused.values().some((known) => concerns(name, known)),
  }
}
