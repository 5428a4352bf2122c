import { setTimeout as delay } from 'node:timers/promises'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { MergeQueueEntry } from '#common/providers/models/pull-request.ts'
import type { MergeMethod } from '#common/providers/pull-request-writes.ts'
import { ProviderClientError, ProviderFetchError } from '#backend/providers/clients/core/errors.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { mapGitHubMergeQueueEntry } from '../model/item-models.ts'
import { nodesOf, type Connection, type MergeQueueEntryNode } from '../model/nodes.ts'
import { mergeQueueEntryFields } from '../model/selections.ts'
import { classifyMergeQueueRefusal, enqueuePullRequestCore, type MergeQueueRefusal } from '../writes/merge-queue.ts'
import { warn, type GitHubRequests } from './requesters.ts'

const stackedMergePolls = 60
const stackedMergePollMs = 1000

interface AsyncMerge {
  status: string
  details?: { uuid?: string; message?: string }
}

const isRunning = ({ status }: AsyncMerge) => status === 'pending' || status === 'enqueued'

function hasMerged({ status, details }: AsyncMerge, failure: string): boolean {
  if (status === 'failed') warn(`${failure}: ${details?.message || 'no reason given'}`)
  return status === 'merged'
}

/** GitHub refuses a second merge while one runs, and names the one that does. */
function runningMergeOf(error: unknown, headSha: string): AsyncMerge {
  const refusal = ProviderClientError.is(error) ? error.original : undefined
  const details = recordOf(refusal instanceof ProviderFetchError && recordOf(refusal.response.body)?.details)
  const uuid = textOf(details?.uuid)
  // One that was begun for another commit is not the merge that was asked for.
  if (!uuid || (details?.expected_head_sha ?? headSha) !== headSha) throw error
  return { status: 'pending', details: { uuid } }
}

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
  async mergePullRequest(github: GitHubRequests, id: string, expectedSourceSha: string, mergeMethod?: MergeMethod) {
    const data = await github.graphql<{ mergePullRequest: { pullRequest: { id: string } | null } | null }>(
      `mutation mergePullRequest($id: ID!, $expectedSourceSha: GitObjectID!, $mergeMethod: PullRequestMergeMethod) {
        mergePullRequest(input: { pullRequestId: $id, expectedHeadOid: $expectedSourceSha, mergeMethod: $mergeMethod }) {
          pullRequest { id }
        }
      }`,
      { id, expectedSourceSha, mergeMethod: mergeMethod?.toUpperCase() },
    )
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
    const route = '/repos/{owner}/{repo}/pulls/{pull_number}/merge-async'
    const target = { owner, repo, pull_number: number }
    const begun = await github
      .requestPreview<AsyncMerge>(`PUT ${route}`, { ...target, sha, merge_method: mergeMethod })
      .then(
        ({ data }) => data,
        (error: unknown) => runningMergeOf(error, sha),
      )
    if (!isRunning(begun)) return hasMerged(begun, 'Stacked merge refused')
    const uuid = begun.details?.uuid
    if (!uuid) return false

    for (let poll = 0; poll < stackedMergePolls; poll++) {
      await delay(stackedMergePollMs, undefined, { signal }).catch(() => throwIfCancelled(signal))
      const { data } = await github.requestPreview<AsyncMerge>(`GET ${route}/{uuid}`, { ...target, uuid })
      if (!isRunning(data)) return hasMerged(data, 'Stacked merge failed')
    }
    warn(`Timed out waiting for stacked merge of ${owner}/${repo}#${number}`)
    return false
  },

  enqueuePullRequest: (github: GitHubRequests, id: string, expectedHeadOid: string) =>
    changeQueue(github, 'enqueue', () => enqueuePullRequestCore(id, expectedHeadOid, github.graphql)),

  dequeuePullRequest: (github: GitHubRequests, id: string) =>
    changeQueue(github, 'dequeue', async () => {
      const mutation =
        'mutation dequeuePullRequest($id: ID!) { dequeuePullRequest(input: { id: $id }) { mergeQueueEntry { id } } }'
      await github.graphql(mutation, { id })
      return { status: 'dequeued' as const }
    }),

  /** By the number of the pull request. */
  async getMergeQueueEntriesForBranches(
    github: GitHubRequests,
    owner: string,
    repo: string,
    branches: readonly string[],
  ) {
    if (!github.isCloud) return undefined
    const entries = new Map<number, MergeQueueEntry>()
    if (branches.length === 0) return entries

    type Queue = { entries: Connection<MergeQueueEntryNode & { pullRequest: { number: number } | null }> | null }
    const names = branches.map((_, i) => `b${i}`)
    const selection = `entries(first: 100) { nodes { ${mergeQueueEntryFields} pullRequest { number } } }`
    const read = github.graphql<{ repository: Record<string, Queue | null> | null }>(
      `query getMergeQueueEntriesForBranches($owner: String!, $repo: String!, ${names.map((name) => `$${name}: String!`).join(', ')}) {
        repository(owner: $owner, name: $repo) {
          ${names.map((name) => `${name}: mergeQueue(branch: $${name}) { ${selection} }`).join('\n')}
        }
      }`,
      { owner, repo, ...Object.fromEntries(names.map((name, i) => [name, branches[i]])) },
    )
    const repository = (await orWhenNotFound(read, undefined))?.repository
    if (!repository) return undefined
    for (const entry of names.flatMap((name) => nodesOf(repository[name]?.entries))) {
      if (entry.pullRequest) entries.set(entry.pullRequest.number, mapGitHubMergeQueueEntry(entry))
    }
    return entries
  },
}
