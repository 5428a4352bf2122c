import { recordOf } from '#common/json/read.ts'
import { ProviderGraphQLError, type GraphQLErrorEntry } from '#backend/providers/clients/core/errors.ts'
import { graphQLErrorText } from '#backend/providers/clients/core/graphql.ts'

export interface GitHubAnswer<Data = unknown> {
  data?: Data | null
  errors?: readonly GraphQLErrorEntry[]
  /** They tell when a rate limit ends. */
  headers?: Record<string, string>
}

/** An answer with status 200 and `errors`. A mutation may have run all the same, so the partial data stays with it. */
export class GitHubGraphQLError extends ProviderGraphQLError {
  readonly data: unknown
  readonly response: { headers: Record<string, string> }

  constructor({ errors = [], data, headers = {} }: GitHubAnswer, message = graphQLErrorText(errors)) {
    super(message, errors)
    this.data = data
    this.response = { headers }
  }
}

/** The GraphQL answer behind a failure, also once it was turned into a typed error. */
export function graphQLFailureOf(error: unknown): GitHubGraphQLError | undefined {
  const original = recordOf(error)?.original ?? error
  return original instanceof GitHubGraphQLError ? original : undefined
}

/** The field itself ran; reading its result failed. */
export const isErrorBeneath = ({ path }: GraphQLErrorEntry, field: string): boolean =>
  path !== undefined && path.length > 1 && path[0] === field

/**
 * Some tokens may read a private repository's pull requests, but none or not all of their checks. An error without a path
 * may be about these, too.
 */
export const isErrorInChecks = ({ path }: GraphQLErrorEntry): boolean => path?.includes('statusCheckRollup') ?? true

/** A detail that the token may not read, such as a team among the reviewers, or one that is gone. */
export const isToleratedError = ({ type }: GraphQLErrorEntry): boolean => type === 'FORBIDDEN' || type === 'NOT_FOUND'
