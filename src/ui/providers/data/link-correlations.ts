/*
 * Finds the pull requests and issues that go with tasks and worktrees, and joins them into one
 * view of a task. Queries that start together share a request: worktree reads through a list
 * emptied in a microtask, task and checkout reads through request batchers. Both are held per
 * provider client, so two backends never share a batch. `useTaskLinkCorrelations` runs these
 * queries for one task, and derives from the worktree and checkout answers which worktrees have
 * each pull request's branch.
 */
import { queryOptions, useQuery, type QueryObserverResult } from '@tanstack/react-query'
import { useMemo } from 'react'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type {
  CorrelatedIssue,
  CorrelatedPullRequest,
  TaskIssueCorrelation,
  TaskLinkCorrelation,
  TaskLinkCorrelationRequest,
  TaskPullRequestCorrelation,
  WorktreeCorrelationAnswer,
  WorktreeCorrelationRequest,
  WorktreeCorrelations,
} from '#common/tasks/correlations.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { useCombinedQueries } from '#ui/foundation/cache/combined-queries.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createRequestBatcher, type RequestBatcher } from '#ui/foundation/client/request-batcher.ts'
import { dropDeletedIssues } from './issues/deleted-issues.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { staleTimes } from '#ui/work/hosts/stale-times.ts'

type ProviderClient = BackendClient['provider']

/**
 * One caller's request with the promise it waits on. Each must be settled exactly by the batch
 * that carries it, or its query would stay pending.
 */
interface WaitingRead {
  request: WorktreeCorrelationRequest
  settle: PromiseWithResolvers<WorktreeCorrelations | null>
}
/**
 * An entry exists only between the first read of a batch and the microtask that sends it.
 */
const waitingReads = new WeakMap<ProviderClient, WaitingRead[]>()

/** All worktrees that are asked about at the same moment go in one request. */
function loadWorktreeCorrelations(provider: ProviderClient, request: WorktreeCorrelationRequest) {
  const settle = Promise.withResolvers<WorktreeCorrelations | null>()
  const waiting = waitingReads.get(provider)
  if (waiting) waiting.push({ request, settle })
  else {
    const reads = [{ request, settle }]
    waitingReads.set(provider, reads)
    // The microtask runs after the current synchronous code, so all calls made in that stretch
    // land in `reads`. Three worktree queries started in one loop make one request with three
    // entries.
    queueMicrotask(() => {
      // Must go before the next caller looks: a read pushed onto a list that was already sent
      // would never be settled.
      waitingReads.delete(provider)
      void sendReads(provider, reads)
    })
  }
  return settle.promise
}

/**
 * Never rejects, as its caller drops the promise; failures reach the callers through their own
 * `settle`.
 */
async function sendReads(provider: ProviderClient, reads: readonly WaitingRead[]): Promise<void> {
  let answers: WorktreeCorrelationAnswer[]
  try {
    answers = await provider.getWorktreeCorrelationsBatch(reads.map(({ request }) => request))
  } catch (err) {
    // A failed request fails every read in the batch, since none of them has an answer.
    for (const { settle } of reads) settle.reject(err)
    return
  }
  // Answers are matched by position, so the backend has to keep the order of the requests. With
  // three requests and two answers, the third read is rejected with `No correlation result` and
  // the others keep theirs.
  for (const [index, { settle }] of reads.entries()) {
    const answer = answers[index]
    // Tests for the key and not its value, so `correlations: null` is a valid answer and resolves
    // to null.
    if (answer && 'correlations' in answer) settle.resolve(answer.correlations)
    else settle.reject(new Error(answer?.error ?? 'No correlation result'))
  }
}

/** The pull requests and issues that belong to a worktree's branch, or to the task that works in it. */
export const worktreeCorrelationsQuery = (
  { provider }: Pick<BackendClient, 'provider'>,
  request: Required<WorktreeCorrelationRequest>,
) =>
  queryOptions({
    queryKey: queryKeys.worktreeCorrelations(request.repoId, request.worktreeId, request.taskId),
    // No abort signal is handed over, because the request may be shared: cancelling one worktree's
    // query must not end the reads of the others.
    queryFn: async ({ client }) => dropDeletedIssues(client, await loadWorktreeCorrelations(provider, request)),
    // What a host could not tell is asked for again at the next chance.
    staleTime: ({ state: { data } }) =>
      data?.pullRequestCompleteness?.fetchFailed || data?.issueCompleteness?.fetchFailed ? 0 : staleTimes.pullRequests,
    refetchOnWindowFocus: 'always',
  })

/** The pull requests and issues of one worktree; nothing is read without it. @uncalled */
export function useWorktreeCorrelations(
  { repoId = '', worktreeId = '', taskId = null }: Partial<WorktreeCorrelationRequest>,
  { enabled = true }: { enabled?: boolean } = {},
) {
  // The empty defaults only fill the query key. Without both a repository and a worktree id the
  // query stays disabled.
  const hasAccess = useEnabledWithAccess(enabled)
  return useQuery({
    ...worktreeCorrelationsQuery(useBackendClient(), { repoId, worktreeId, taskId }),
    enabled: hasAccess && repoId !== '' && worktreeId !== '',
  })
}

const taskReads = new WeakMap<ProviderClient, RequestBatcher<TaskLinkCorrelationRequest, TaskLinkCorrelation>>()

/** All tasks that are asked about at the same moment go in one request. */
const createTaskReads = (provider: ProviderClient) =>
  createRequestBatcher<
    TaskLinkCorrelationRequest,
    TaskLinkCorrelationRequest,
    Awaited<ReturnType<ProviderClient['getTaskLinkCorrelations']>>[number],
    TaskLinkCorrelation
  >({
    // The kind is part of the key because a task can be asked about twice at once: `issue 7` and
    // `pr 7` are different questions with different answers.
    keyOf: ({ taskId, kind }) => `${kind} ${taskId}`,
    toWire: (request) => request,
    send: (requests, signal) => withAbortSignal(provider, { signal }).getTaskLinkCorrelations([...requests]),
    // An error inside an answer is thrown, so that it is not taken for a correlation and cached as
    // data.
    toAnswer(answer) {
      if ('error' in answer) throw new Error(answer.error)
      return answer
    },
    maxRequests: 100,
    label: 'correlations of a task',
  })

/**
 * The batcher is made at a client's first read and used again for later ones; separate batchers
 * could not gather reads into one request.
 */
const readTaskCorrelation = (
  provider: ProviderClient,
  request: TaskLinkCorrelationRequest,
  signal: AbortSignal,
): Promise<TaskLinkCorrelation> => taskReads.getOrInsertComputed(provider, createTaskReads).ask(request, signal)

export const taskIssueCorrelationsQuery = ({ provider }: Pick<BackendClient, 'provider'>, taskId: string) =>
  queryOptions({
    queryKey: queryKeys.taskIssueCorrelations(taskId),
    async queryFn({ signal }): Promise<TaskIssueCorrelation | null> {
      const answer = await readTaskCorrelation(provider, { taskId, kind: 'issue' }, signal)
      // The answer is a union of both kinds. One of the other kind gives null rather than a value
      // of the wrong shape.
      return answer.kind === 'issue' ? answer.issues : null
    },
  })

export const taskPrCorrelationsQuery = ({ provider }: Pick<BackendClient, 'provider'>, taskId: string) =>
  queryOptions({
    queryKey: queryKeys.taskPrCorrelations(taskId),
    async queryFn({ signal }): Promise<TaskPullRequestCorrelation | null> {
      const answer = await readTaskCorrelation(provider, { taskId, kind: 'pr' }, signal)
      return answer.kind === 'pr' ? answer.pullRequests : null
    },
  })

type LinkCheckouts = Awaited<ReturnType<ProviderClient['getTaskPrLinkCheckouts']>>
const checkoutReads = new WeakMap<ProviderClient, RequestBatcher<string, LinkCheckouts>>()

/**
 * Works like the batcher for task correlations, but the task id alone is the key, since there is
 * just one question to ask per task.
 */
const createCheckoutReads = (provider: ProviderClient) =>
  createRequestBatcher<string, string, LinkCheckouts | { error: string }, LinkCheckouts>({
    keyOf: (taskId) => taskId,
    toWire: (taskId) => taskId,
    send: (taskIds, signal) => withAbortSignal(provider, { signal }).getTaskPrLinkCheckoutsBatch([...taskIds]),
    toAnswer(answer) {
      if ('error' in answer) throw new Error(answer.error)
      return answer
    },
    maxRequests: 100,
    label: "worktrees of a task's pull requests",
  })

/** The worktrees that have the heads of the task's pull requests. */
export const taskPrLinkCheckoutsQuery = ({ provider }: Pick<BackendClient, 'provider'>, taskId: string) =>
  queryOptions({
    queryKey: queryKeys.taskPrLinkCheckouts(taskId),
    queryFn: ({ signal }) => checkoutReads.getOrInsertComputed(provider, createCheckoutReads).ask(taskId, signal),
  })

/**
 * A null `branch` means that the worktree's correlations named none.
 */
export interface PullRequestOwners {
  owners: { worktreeId: string; branch: string | null }[]
}

export interface TaskLinkCorrelations {
  issues: readonly CorrelatedIssue[]
  pullRequests: readonly CorrelatedPullRequest[]
  /** What is known of each worktree's branch, by the worktree's id. */
  worktrees: ReadonlyMap<string, WorktreeCorrelations>
  issuesResolving: boolean
  prsResolving: boolean
  /** The worktrees that have a pull request's branch, by its `linkUrlKey`. */
  prOwners: ReadonlyMap<string, PullRequestOwners>
}

/** What the hosts say now of everything that is linked to a task, or belongs to one of its branches. */
export function useTaskLinkCorrelations(task: TaskSummary | undefined): TaskLinkCorrelations {
  const client = useBackendClient()
  // Hooks must run on every render, so a missing task gets an empty id. Its queries are disabled
  // by the checks on its links below.
  const taskId = task?.id ?? ''
  const issues = useQuery({ ...taskIssueCorrelationsQuery(client, taskId), enabled: Boolean(task?.issueLinks.length) })
  const hasPullRequests = Boolean(task?.prLinks.length)
  const pullRequests = useQuery({ ...taskPrCorrelationsQuery(client, taskId), enabled: hasPullRequests })
  const checkouts = useQuery({ ...taskPrLinkCheckoutsQuery(client, taskId), enabled: hasPullRequests })
  // Worktrees marked as gone are not asked about. The order of `entries` matters, because the
  // answers are matched to it by index.
  const entries = useMemo(() => task?.worktreeEntries.filter(({ goneAt }) => !goneAt) ?? [], [task])
  const { answers, isLoading } = useCombinedQueries(
    entries.map(({ repoId, worktreeId }) => worktreeCorrelationsQuery(client, { repoId, worktreeId, taskId })),
    combineWorktreeReads,
  )
  const worktrees = useMemo(
    () =>
      new Map(
        entries.flatMap(({ worktreeId }, index) => {
          // A worktree whose answer is null or has not arrived is left out of the map, so a
          // missing id does not tell these two cases apart.
          const correlations = answers[index]
          return correlations ? [[worktreeId, correlations] as const] : []
        }),
      ),
    [entries, answers],
  )
  const prOwners = useMemo(
    () => pullRequestOwnersByUrl(worktrees, checkouts.data?.links ?? []),
    [worktrees, checkouts.data],
  )
  // The worktree reads count towards both flags, as they can bring issues as well as pull
  // requests. The checkout read counts towards neither, so `prOwners` may still grow after both
  // are false.
  return {
    issues: issues.data?.issues ?? nothing,
    pullRequests: pullRequests.data?.pullRequests ?? nothing,
    worktrees,
    issuesResolving: isLoading || issues.isLoading,
    prsResolving: isLoading || pullRequests.isLoading,
    prOwners,
  }
}

/**
 * One shared array, so that a missing answer does not give consumers a new reference on each
 * render.
 */
const nothing: readonly never[] = []

/**
 * Kept outside the hook so that its identity is stable between renders.
 */
const combineWorktreeReads = (reads: readonly QueryObserverResult[]) => ({
  answers: reads.map(({ data }) => data as WorktreeCorrelations | null | undefined),
  isLoading: reads.some((read) => read.isLoading),
})

/**
 * Joins two sources. With w1 matched by its branch, and checkouts naming w1 and w2 for the same
 * pull request, the owners are w1 and w2, and w1 keeps the branch from its correlations.
 */
function pullRequestOwnersByUrl(
  worktrees: ReadonlyMap<string, WorktreeCorrelations>,
  checkouts: readonly { url: string; checkout: { worktreeId: string; branch: string } }[],
): Map<string, PullRequestOwners> {
  const found = new Map<string, PullRequestOwners>()
  function add(url: string, worktreeId: string, branch: string | null) {
    const key = linkUrlKey(url, 'pr')
    const { owners } = found.get(key) ?? { owners: [] }
    // The first entry for a worktree wins, which is why the order of the two loops below decides
    // whose `branch` is kept.
    if (!owners.some((owner) => owner.worktreeId === worktreeId)) {
      found.set(key, { owners: [...owners, { worktreeId, branch }] })
    }
  }
  for (const [worktreeId, { branch, pullRequests }] of worktrees) {
    for (const { source, branchMatched, entry } of pullRequests) {
      // A pull request that is listed for the worktree without a branch match doesn't make that
      // worktree an owner.
      if (source === 'branch-match' || branchMatched) add(entry.pullRequest.url, worktreeId, branch)
    }
  }
  for (const { url, checkout } of checkouts) add(url, checkout.worktreeId, checkout.branch)
  return found
}
