/*
 * Merges pull requests, directly or as layers of a stack, and puts them into merge queues or takes
 * them out. Direct merges and queue changes are GraphQL mutations, while a stacked merge is begun
 * over REST and then polled until it ends. Refusals that can be expected come back as values,
 * `false` or a `MergeQueueRefusal`, and other errors are thrown.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import type { MergeQueueEntry } from '#common/providers/models/pull-request.ts'
import type { MergeMethod } from '#common/providers/pull-request-writes.ts'
import { inRepository, lookUpAll, repositoryVariables, writeDocument } from '../host/read.ts'
import { runningMergeOf } from '../host/running-merge.ts'
import { warn } from '../host/transport.ts'
import { mapGitHubMergeQueueEntry } from '../model/item-models.ts'
import { nodesOf, type Connection, type MergeQueueEntryNode } from '../model/nodes.ts'
import { mergeQueueEntryFields } from '../model/selections.ts'
import { classifyMergeQueueRefusal, enqueuePullRequestCore, type MergeQueueRefusal } from '../writes/merge-queue.ts'
import type { GitHubRequests } from './requesters.ts'

/**
 * Sixty polls, each after a wait of 1000 ms, give a merge about a minute, plus the time of the
 * requests.
 */
const stackedMergePolls = 60
const stackedMergePollMs = 1000

interface AsyncMerge {
  status: string
  details?: { uuid?: string; message?: string }
}

/**
 * Any status besides these two counts as final and ends the polling.
 */
const isRunning = ({ status }: AsyncMerge) => status === 'pending' || status === 'enqueued'

/**
 * Only `merged` is a success. A failure is logged with GitHub's message, as the caller gets no
 * more than `false`.
 */
function hasMerged({ status, details }: AsyncMerge, failure: string): boolean {
  if (status === 'failed') warn(`${failure}: ${details?.message || 'no reason given'}`)
  return status === 'merged'
}

/**
 * Away from the cloud it answers `unsupported` without a request. An error that can be classified
 * becomes a refusal, and any other is thrown on, so a lost connection doesn't look like a refusal.
 */
async function changeQueue<Answer>(github: GitHubRequests, verb: string, change: () => Promise<Answer>) {
  if (!github.isCloud)
    return { status: 'failed', reason: 'unsupported' } satisfies MergeQueueRefusal as MergeQueueRefusal
  try {
    return await change()
  } catch (error) {
    const refusal = classifyMergeQueueRefusal(error)
    if (!refusal) throw error
    warn(`GitHub refused to ${verb}: ${refusal.reason} (${refusal.message})`)
    return refusal
  }
}

export const mergeOperations = {
  // The expected hash makes GitHub refuse the merge when the head has moved since the caller saw
  // it. The method is sent in upper case, `squash` as `SQUASH`; without one, GitHub chooses.
  async mergePullRequest(github: GitHubRequests, id: string, expectedSourceSha: string, mergeMethod?: MergeMethod) {
    const mutation = writeDocument(
      'mutation mergePullRequest',
      {
        id: ['ID!', id],
        expectedSourceSha: ['GitObjectID!', expectedSourceSha],
        mergeMethod: ['PullRequestMergeMethod', mergeMethod?.toUpperCase()],
      },
      `mergePullRequest(input: { pullRequestId: $id, expectedHeadOid: $expectedSourceSha, mergeMethod: $mergeMethod }) {
        pullRequest { id }
      }`,
    )
    const data = await github.mutate<{ mergePullRequest: { pullRequest: { id: string } | null } | null }>(mutation)
    // A null at any level of the answer makes this false.
    return data?.mergePullRequest?.pullRequest?.id === id
  },

  /** Merges a layer of a stack with those below it, which GitHub does in the background. */
  async mergeStackedPullRequest(
    github: GitHubRequests,
    { owner, repo, number }: { owner: string; repo: string; number: number },
    sha: string,
    mergeMethod?: MergeMethod,
  ): Promise<boolean> {
    const { signal } = github.call
    const target = { owner, repo, pull_number: number }
    const input = { ...target, sha, merge_method: mergeMethod }
    const begun = await github.rest('PUT /repos/{owner}/{repo}/pulls/{pull_number}/merge-async', input).then(
      ({ body }): AsyncMerge => body,
      (error: unknown): AsyncMerge => {
        // An error may mean that a merge is already under way, which is then followed as if it had
        // been begun here. It needs a `uuid` to be polled, and a running merge that names no head
        // is taken as matching.
        const running = runningMergeOf(error)
        // One that was begun for another commit is not the merge that was asked for.
        if (!running?.details.uuid || (running.details.expected_head_sha ?? sha) !== sha) throw error
        return running
      },
    )
    if (!isRunning(begun)) return hasMerged(begun, 'Stacked merge refused')
    const uuid = begun.details?.uuid
    // Without a `uuid` there is nothing to poll, so the result stays unknown and counts as not
    // merged.
    if (!uuid) return false

    for (let poll = 0; poll < stackedMergePolls; poll++) {
      // An aborted wait rejects with the timer's own error, which is replaced here by the
      // application's error for a cancellation.
      await delay(stackedMergePollMs, undefined, { signal }).catch(() => throwIfCancelled(signal))
      const route = 'GET /repos/{owner}/{repo}/pulls/{pull_number}/merge-async/{uuid}'
      const { body } = await github.rest(route, { ...target, uuid })
      if (!isRunning(body)) return hasMerged(body, 'Stacked merge failed')
    }
    // Only the waiting ends here. GitHub may still finish the merge after `false` was answered.
    warn(`Timed out waiting for stacked merge of ${owner}/${repo}#${number}`)
    return false
  },

  enqueuePullRequest: (github: GitHubRequests, id: string, expectedHeadOid: string) =>
    changeQueue(github, 'enqueue', () => enqueuePullRequestCore(id, expectedHeadOid, github.mutate)),

  dequeuePullRequest: (github: GitHubRequests, id: string) =>
    changeQueue(github, 'dequeue', async () => {
      const change = 'dequeuePullRequest(input: { id: $id }) { mergeQueueEntry { id } }'
      await github.mutate(writeDocument('mutation dequeuePullRequest', { id: ['ID!', id] }, change))
      return { status: 'dequeued' as const }
    }),

  /** The entries of merge queues, by the number of the pull request. */
  async getMergeQueueEntriesForBranches(
    github: GitHubRequests,
    owner: string,
    repo: string,
    branches: readonly string[],
  ) {
    // Undefined means that queues can't be read here, while an empty map means that there are no
    // entries.
    if (!github.isCloud) return undefined
    const entries = new Map<number, MergeQueueEntry>()
    if (branches.length === 0) return entries

    type Entry = MergeQueueEntryNode & { pullRequest: { number: number } | null }
    // Each branch gets an alias and a variable with its index, `b0`, `b1` and so on, so one
    // request reads all queues and no name of a branch enters the query text. At most 100 entries
    // are read per queue.
    const queues = branches.map((branch, i) => ({
      variables: { [`b${i}`]: ['String!', branch] } as const,
      steps: [inRepository, `b${i}: mergeQueue(branch: $b${i})`, 'entries(first: 100)'],
      fields: () => `nodes { ${mergeQueueEntryFields} pullRequest { number } }`,
    }))
    // The `id` of the repository is read first to tell a missing repository, which answers
    // undefined, from branches without a queue, which just add no entries.
    const read = lookUpAll<[{ id: string }, ...Connection<Entry>[]]>(
      'getMergeQueueEntriesForBranches',
      [{ steps: [inRepository], fields: () => 'id' }, ...queues],
      { variables: repositoryVariables({ owner, repo }) },
    )
    const [repository, ...found] = await github.ask(read)
    if (!github.valueOf(repository)) return undefined
    for (const entry of found.flatMap((queue) => nodesOf(github.valueOf(queue)))) {
      // An entry without a pull request has no key for the map and is skipped.
      if (entry.pullRequest) entries.set(entry.pullRequest.number, mapGitHubMergeQueueEntry(entry))
    }
    return entries
  },
}
