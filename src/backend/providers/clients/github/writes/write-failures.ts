/*
 * Turns whatever a GitHub write threw into a refusal with one short reason. GraphQL errors are
 * judged by type and HTTP errors by status. Pull request writes settle missing nodes and sign-in
 * errors first, then go through the mapping for issues and refine its answer by the mutation that
 * was sent.
 */
import type { IssueWriteFailure, IssueWriteRefusal } from '#common/providers/issue-writes.ts'
import type { PullRequestWriteFailure, PullRequestWriteRefusal } from '#common/providers/pull-request-writes.ts'
import {
  AuthenticationError,
  AuthenticationErrorReason,
  ProviderFetchError,
  ProviderNotFoundError,
  ProviderRateLimitError,
} from '#backend/providers/clients/core/errors.ts'
import { GitHubGraphQLError } from '../model/graphql-errors.ts'

/**
 * The type parameter keeps the literal reason, so the result also fits the narrower union for
 * issues.
 */
export const refuse = <Reason extends PullRequestWriteFailure>(reason: Reason) => ({ ok: false as const, reason })

const reasonsByErrorType: Partial<Record<string, IssueWriteFailure>> = {
  NOT_FOUND: 'not-found',
  FORBIDDEN: 'forbidden',
  INSUFFICIENT_SCOPES: 'forbidden',
  BAD_USER_INPUT: 'invalid-input',
  UNPROCESSABLE: 'invalid-input',
}

const reasonsByStatus: Partial<Record<number, IssueWriteFailure>> = {
  400: 'invalid-input',
  401: 'no-connection',
  403: 'forbidden',
  404: 'not-found',
  410: 'not-found',
  422: 'invalid-input',
  429: 'rate-limit',
}

export function issueWriteFailureOf(error: unknown): IssueWriteRefusal {
  if (ProviderRateLimitError.is(error)) return refuse('rate-limit')
  if (error instanceof GitHubGraphQLError) {
    // A rate limit counts anywhere in the list; otherwise the first error alone decides.
    if (error.errors.some(({ type }) => type === 'RATE_LIMIT' || type === 'RATE_LIMITED')) return refuse('rate-limit')
    return refuse(reasonsByErrorType[error.errors[0]?.type ?? ''] ?? 'unknown')
  }
  if (!(error instanceof ProviderFetchError)) return refuse('unknown')
  // Must come before the table, which would turn this 403 into 'forbidden'.
  if (error.status === 403 && /rate limit/i.test(error.message)) return refuse('rate-limit')
  return refuse(reasonsByStatus[error.status] ?? 'unknown')
}

/** Whether a message says that the head of a pull request has changed. The second wording is that of a direct merge. */
export const saysHeadChanged = (message: string): boolean =>
  /\b(?:expected head oid|head sha) does not match\b|\bhead branch was modified\b/i.test(message)

/**
 * Describes a failed write. `kind` names the mutation that was sent, if any: after that, a failure without an
 * explanation may mean that the change was made.
 */
export function pullRequestWriteFailureOf(
  error: unknown,
  kind?: 'write' | 'merge' | 'enqueue',
): PullRequestWriteRefusal {
  if (ProviderNotFoundError.is(error)) return refuse('not-found')
  if (AuthenticationError.is(error)) {
    return refuse(error.reason === AuthenticationErrorReason.noAccess ? 'forbidden' : 'no-connection')
  }
  const { reason } = issueWriteFailureOf(error)
  if (reason === 'rate-limit') return refuse(reason)
  const first = error instanceof GitHubGraphQLError ? error.errors[0] : undefined
  // For other kinds, UNPROCESSABLE stays 'invalid-input'.
  if ((kind === 'merge' || kind === 'enqueue') && first?.type === 'UNPROCESSABLE') {
    return refuse(saysHeadChanged(first.message) ? 'head-changed' : 'blocked')
  }
  // A 502 has no entry in the table: after a mutation it becomes 'outcome-unknown', before one it
  // stays 'unknown'. An explained 403 is 'forbidden' either way.
  return refuse(kind && reason === 'unknown' ? 'outcome-unknown' : reason)
}
