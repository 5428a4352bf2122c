import { recordOf } from '#common/json/read.ts'
import { ProviderGraphQLError, type GraphQLErrorEntry } from '#backend/providers/clients/core/errors.ts'
import { graphQLErrorText } from '#backend/providers/clients/core/graphql.ts'
import { toTypedError } from '#backend/providers/clients/core/map-provider-error.ts'
import type { TokenInfo } from '#backend/providers/clients/core/token.ts'

/** An answer with status 200 and `errors`. A mutation may have run all the same, so the partial data stays with it. */
export class GitHubGraphQLError extends ProviderGraphQLError {
  readonly data: unknown
  /** Its headers tell when a rate limit ends. */
  readonly response: { headers: object }

  constructor(errors: readonly GraphQLErrorEntry[], data?: unknown, headers: object = {}) {
    super(graphQLErrorText(errors), errors)
    this.data = data
    this.response = { headers }
  }
}

/** The GraphQL answer behind a failure, also once it was turned into a typed error. */
export function graphQLFailureOf(error: unknown): GitHubGraphQLError | undefined {
  const original = recordOf(error)?.original ?? error
  return original instanceof GitHubGraphQLError ? original : undefined
}

/** Whether the error's path begins with these names. */
export const isErrorAt = ({ path }: GraphQLErrorEntry, ...names: string[]): boolean =>
  names.every((name, index) => path?.[index] === name)

/** The field itself ran; reading its result failed. */
export const isErrorBeneath = (error: GraphQLErrorEntry, field: string): boolean =>
  isErrorAt(error, field) && (error.path?.length ?? 0) > 1

/** Some tokens may read a private repository's pull requests, but none or not all of their checks. */
export const isErrorInChecks = ({ path }: GraphQLErrorEntry): boolean => path?.includes('statusCheckRollup') ?? false

/** A detail that the token may not read, such as a team among the reviewers, or one that is gone. */
export const isToleratedError = ({ type }: GraphQLErrorEntry): boolean => type === 'FORBIDDEN' || type === 'NOT_FOUND'

/**
 * What the errors of an aliased answer mean for one alias, whose item is `value`: it doesn't exist, it was refused, or
 * nothing stands against using it.
 */
export function judgeAliasedGitHubError(
  token: TokenInfo,
  errors: readonly GraphQLErrorEntry[] | undefined,
  alias: string,
  value: unknown,
): 'absent' | PromiseRejectedResult | undefined {
  const own = errors?.filter((error) => isErrorAt(error, alias)) ?? []
  if (own.length === 0) return undefined
  // A missing detail can null its whole item, which then must not pass for gone.
  const saysAbsent = ({ type, path = [] }: GraphQLErrorEntry) => type === 'NOT_FOUND' && path.length <= 2
  const fatal = own.filter((error) =>
    value ? !isToleratedError(error) && !isErrorInChecks(error) : !saysAbsent(error),
  )
  if (fatal.length === 0) return value ? undefined : 'absent'
  const error = new GitHubGraphQLError(fatal)
  return { status: 'rejected', reason: (fatal[0]?.type !== 'NOT_FOUND' && toTypedError(token, error)) || error }
}
