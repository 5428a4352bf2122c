/*
 * Adds a pull request to GitHub's merge queue and turns the host's refusals into a small set of
 * reasons. The plain call lets errors through. The variant for writes catches them, looks for an
 * entry in the partial data first, and only then classifies the error. Failures that aren't about
 * the queue are thrown on to the caller.
 */
import type { MergeQueueEntry } from '#common/providers/models/pull-request.ts'
import { writeDocument, type GitHubQuery } from '../host/read.ts'
import { graphQLFailureOf, isErrorBeneath } from '../model/graphql-errors.ts'
import { mapGitHubMergeQueueEntry } from '../model/item-models.ts'
import type { MergeQueueEntryNode } from '../model/nodes.ts'
import { mergeQueueEntryFields } from '../model/selections.ts'
import { saysHeadChanged } from './write-failures.ts'

export interface MergeQueueRefusal {
  status: 'failed'
  reason: 'permission' | 'already-queued' | 'not-allowed' | 'head-changed' | 'unsupported' | 'unknown'
  message?: string
}

export type EnqueueAnswer = { status: 'queued'; entry?: MergeQueueEntry } | MergeQueueRefusal

type EnqueueData = { enqueuePullRequest?: { mergeQueueEntry?: MergeQueueEntryNode | null } | null } | null | undefined
type Runner = <Data>(mutation: GitHubQuery) => Promise<Data | null | undefined>

/**
 * Why the merge queue refused a pull request. Undefined for other failures, such as a lost connection, a rate limit or
 * a missing pull request.
 */
export function classifyMergeQueueRefusal(error: unknown): MergeQueueRefusal | undefined {
  // Only the first error decides the reason, and its message is passed on.
  const first = graphQLFailureOf(error)?.errors[0]
  if (!first) return undefined
  const { type, message, extensions } = first
  const refusal = (reason: MergeQueueRefusal['reason']) => ({ status: 'failed' as const, reason, message })
  if (type === 'FORBIDDEN' || type === 'INSUFFICIENT_SCOPES') return refusal('permission')
  // The server's schema has no such field, so it doesn't know merge queues.
  if (extensions?.code === 'undefinedField') return refusal('unsupported')
  // The messages below are matched only for UNPROCESSABLE errors. Other types are left to the
  // caller.
  if (type !== 'UNPROCESSABLE') return undefined
  if (saysHeadChanged(message)) return refusal('head-changed')
  if (/already (in|queued|enqueued)/i.test(message)) return refusal('already-queued')
  // A message such as 'no merge queue' means that the branch has none. Any other unprocessable
  // request is 'not-allowed'.
  return refusal(/merge queue.* not (enabled|available)|no merge queue/i.test(message) ? 'unsupported' : 'not-allowed')
}

export async function enqueuePullRequestCore(id: string, expectedHeadOid: string, run: Runner): Promise<EnqueueAnswer> {
  const mutation = writeDocument(
    'mutation enqueuePullRequest',
    { id: ['ID!', id], expectedHeadOid: ['GitObjectID!', expectedHeadOid] },
    `enqueuePullRequest(input: { pullRequestId: $id, expectedHeadOid: $expectedHeadOid }) {
      mergeQueueEntry { ${mergeQueueEntryFields} }
    }`,
  )
  const data = await run<EnqueueData>(mutation)
  const entry = data?.enqueuePullRequest?.mergeQueueEntry
  // An answer without an entry still counts as queued here. mergeOrEnqueue is stricter and reports
  // it as 'outcome-unknown'.
  return { status: 'queued', entry: entry ? mapGitHubMergeQueueEntry(entry) : undefined }
}

/**
 * Adds a pull request to the merge queue. The result is right also when the answer holds errors although the pull
 * request was added.
 */
export async function enqueuePullRequestForWrite(
  id: string,
  expectedHeadOid: string,
  run: Runner,
): Promise<EnqueueAnswer> {
  try {
    return await enqueuePullRequestCore(id, expectedHeadOid, run)
  } catch (error) {
    const failure = graphQLFailureOf(error)
    const entry = (failure?.data as EnqueueData)?.enqueuePullRequest?.mergeQueueEntry
    // Partial data can hold an incomplete entry. Only one with both a state and a time proves that
    // the pull request is in the queue.
    if (entry?.state && entry.enqueuedAt) return { status: 'queued', entry: mapGitHubMergeQueueEntry(entry) }
    // An error beneath the mutation's field arose while its result was read, so the pull request
    // may have been added. This has to come before the classification, which could wrongly report
    // a refusal.
    if (failure?.errors.some((each) => isErrorBeneath(each, 'enqueuePullRequest'))) {
      return { status: 'failed', reason: 'unknown' }
    }
    const refusal = classifyMergeQueueRefusal(error)
    if (!refusal) throw error
    return refusal
  }
}
