import { recordOf } from '#common/json/read.ts'
import { ProviderGraphQLError, type GraphQLErrorEntry } from '#backend/providers/clients/core/errors.ts'
import { graphQLErrorText } from '#backend/providers/clients/core/graphql.ts'

export interface GitHubAnswer<Data = unknown> {
  data?: Data | null
  errors?: readonly GraphQLErrorEntry[]
  /** The headers of the answer, which tell when a rate limit ends. */
  headers?: Record<string, string>
}

/**
 * An answer with status 200 and `errors`. A mutation may have run all the same, so the error keeps the partial data.
 */
export class GitHubGraphQLError extends ProviderGraphQLError {
  readonly data: unknown
  readonly response: { headers: Record<string, string> }

  constructor({ errors = [], data, headers = {} }: GitHubAnswer, message = graphQLErrorText(errors)) {
    super(message, errors)
    this.data = data
    this.response = { headers }
  }
}

/** The GraphQL answer behind a failure, also when that was turned into a typed error. */
export function graphQLFailureOf(error: unknown): GitHubGraphQLError | undefined {
  const original = recordOf(error)?.original ?? error
  return original instanceof GitHubGraphQLError ? original : undefined
}

/** Whether an error lies below a field. Then the field itself succeeded, and reading its result failed. */
export const isErrorBeneath = ({ path }: GraphQLErrorEntry, field: string): boolean =>
  path !== undefined && path.length > 1 && path[0] === field

/**
 * Whether an error may concern checks. Some tokens may read a private repository's pull requests, but not all of their
 * checks. An error without a path may be about them, too.
 */
export const isErrorInChecks = ({ path }: GraphQLErrorEntry): boolean => path?.includes('statusCheckRollup') ?? true

/**
 * Whether an error only concerns a detail that the token may not read, such as a team among the reviewers, or one that
 * is gone.
 */
export const isToleratedError = ({ type }: GraphQLErrorEntry): boolean => type === 'FORBIDDEN' || type === 'NOT_FOUND'
