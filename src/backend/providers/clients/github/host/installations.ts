/** What each installation of GitHub answers, at its version and with each token. One for all who ask it. */
import { isRecent } from '#common/schedules/recent.ts'
import type { GraphQLErrorEntry, ProviderFetchError } from '#backend/providers/clients/core/errors.ts'
import { tokenFingerprint } from '#backend/providers/clients/core/token.ts'
import { isGitHubCloud } from '../model/github-service.ts'
import type { GitHubAbilities } from '../model/selections.ts'

export interface TokenFacts {
  /** Fields and types that were refused: `PullRequest.isDraft`, `PullRequestStack`, and `.stack` for want of a scope. */
  readonly refused: Set<string>
  /** When they began to be gathered, in milliseconds since the epoch. */
  refusedSince: number
  /** Absent for a kind of token that has none. */
  scopes: readonly string[] | undefined
  /** The REST API has a limit of its own. Who goes on asking once it is spent may be shut out. */
  restLimit?: { refusal: ProviderFetchError; endsAt: number }
}

export interface GitHubInstallations {
  /** Of Enterprise Servers, by address. */
  readonly versions: Map<string, string>
  /** By address and token, so that a new token starts clean. */
  factsOf(baseUrl: string, token: string, scopes: readonly string[] | undefined): TokenFacts
}

/** By then a server may have been upgraded, or a token been granted more. */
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
