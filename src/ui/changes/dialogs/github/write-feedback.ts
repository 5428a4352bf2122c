/*
 * Turns the outcomes of GitHub writes into message keys, and failed calls into ordinary answers.
 * Callers can then look up a text by status or reason without handling rejections. The tables are
 * checked against the outcome types, so a new status or reason fails to compile until it has a
 * message.
 */
import type { PullRequestWriteFailure, PullRequestWriteStatus } from '#common/providers/pull-request-writes.ts'
import type { IssueWriteAnswer, PullRequestWriteAnswer } from '#common/providers/write-requests.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { isDefiniteRefusal } from '#ui/foundation/client/errors.ts'

export const pullRequestDone = {
  created: 'githubPullRequests.created',
  updated: 'githubPullRequests.updated',
  closed: 'githubPullRequests.closed',
  reopened: 'githubPullRequests.reopened',
  merged: 'githubPullRequests.merged',
  queued: 'githubPullRequests.queued',
} as const satisfies Record<PullRequestWriteStatus, PlainMessageKey>

/**
 * Holds only the reasons a provider can answer with. The manage dialog adds its own text-changed
 * reason and translates it there.
 */
export const pullRequestFailures = {
  blocked: 'githubPullRequests.failure.blocked',
  'not-found': 'githubPullRequests.failure.notFound',
  'invalid-input': 'githubPullRequests.failure.invalidInput',
  'outcome-unknown': 'githubPullRequests.failure.outcomeUnknown',
  forbidden: 'githubPullRequests.failure.forbidden',
  'no-connection': 'githubPullRequests.failure.noConnection',
  'rate-limit': 'githubPullRequests.failure.rateLimit',
  unknown: 'githubPullRequests.failure.unknown',
  'head-changed': 'githubPullRequests.failure.headChanged',
  unsupported: 'githubPullRequests.failure.unsupported',
  'base-changed': 'githubPullRequests.failure.baseChanged',
} as const satisfies Record<PullRequestWriteFailure, PlainMessageKey>

/**
 * Only the failed answers, so the reasons below follow the answer type.
 */
type IssueFailure = Extract<IssueWriteAnswer, { ok: false }>

const issueFailures = {
  unsupported: 'githubIssues.unsupported',
  'no-connection': 'githubIssues.noConnection',
  forbidden: 'githubIssues.forbidden',
  'not-found': 'githubIssues.notFound',
  'invalid-input': 'githubIssues.invalidInput',
  'confirmation-required': 'githubIssues.confirmationRequired',
  'rate-limit': 'githubIssues.rateLimit',
  unknown: 'githubIssues.unknown',
} as const satisfies Record<IssueFailure['reason'], PlainMessageKey>

/**
 * Doubt about whether the write took effect outweighs its reason: forbidden with applied set to
 * "maybe" reads as maybe applied, not as forbidden. The fallback covers a reason that arrives at
 * run time without being in the table.
 */
export const issueFailureKey = ({ reason, applied }: IssueFailure): PlainMessageKey =>
  applied === 'maybe' ? 'githubIssues.maybeApplied' : (issueFailures[reason] ?? 'githubIssues.unknown')

/** A call that fails outright says nothing about the pull request. */
export const orUnknown = <Answer>(answer: Promise<Answer>): Promise<Answer | { ok: false; reason: 'unknown' }> =>
  answer.catch(() => ({ ok: false, reason: 'unknown' }))

/** A write that fails may have been carried out although its answer was lost. */
export const orUnconfirmed = (answer: Promise<PullRequestWriteAnswer>): Promise<PullRequestWriteAnswer> =>
  answer.catch((err) => ({ ok: false, reason: isDefiniteRefusal(err) ? 'unknown' : 'outcome-unknown' }))
