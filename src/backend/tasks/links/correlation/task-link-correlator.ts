/*
 * Resolves the pull request and issue links of tasks through provider reads, and finds which of a
 * task's worktrees have a linked pull request checked out. A full request goes from the stored
 * task to its links, then to the hosts, and for pull requests on to git for the checkouts. The
 * checkout lookups leave out the hosts and go from the stored links straight to git. Each call
 * makes one correlation cache that its whole batch shares. The link reading stands apart from the
 * task lookup because the worktree correlator uses it too, with its own cache.
 */
import type {
  LinkCheckout,
  TaskIssueCorrelation,
  TaskLinkCorrelation,
  TaskLinkCorrelationRequest,
  TaskPullRequestCorrelation,
} from '#common/tasks/correlations.ts'
import type { TaskIssueLink, TaskPrLink, TaskSummary } from '#common/tasks/task-summary.ts'
import { requireTask } from '#backend/tasks/service/task-errors.ts'
import { toTaskSummary } from '#backend/tasks/service/task-summary.ts'
import { withHostPatience, type HostReads } from '../lookups/host-patience.ts'
import { candidateOfRow, findCheckouts, prCheckoutCandidate } from './checkouts.ts'
import { createCorrelationCache, type CorrelationCache, type CorrelationParts } from './correlation-cache.ts'
import { assembleIssues, assemblePullRequests, type ReadLink } from './link-assembly.ts'
import { createLinkReads } from './link-reads.ts'

export interface TaskLinkCorrelator {
  /**
   * Finds the items of links. Answers one result for each request, in their order, and doesn't wait for a slow host
   * when others have answered.
   */
  resolveTaskLinkCorrelations(
    requests: readonly TaskLinkCorrelationRequest[],
  ): Promise<PromiseSettledResult<TaskLinkCorrelation>[]>
  /** The task's pull requests for which a worktree of the task has the head. No host is asked. */
  getTaskPrLinkCheckouts(taskId: string): Promise<{ links: LinkCheckout[] }>
  /**
   * `getTaskPrLinkCheckouts` for several tasks, with one result for each, in their order. What they share is read once.
   */
  getTaskPrLinkCheckoutsBatch(taskIds: readonly string[]): Promise<PromiseSettledResult<{ links: LinkCheckout[] }>[]>
}

/** Reads the links of one batch. All are requested at once, so that those of one host share requests. */
export function createLinkCorrelation(parts: CorrelationParts, cache: CorrelationCache) {
  const reads = createLinkReads(parts, cache)

  function logRateLimits(taskId: string, read: readonly ReadLink<unknown>[]): void {
    // Several links often belong to one provider, so each provider is named once per task in the
    // log.
    const providerIds = [...new Set(read.flatMap(({ result }) => result.rateLimited))]
    if (providerIds.length > 0)
      parts.logger.child('correlate').info('link reads are rate limited', { taskId, providerIds })
  }

  return {
    reads,
    // `this: void` lets callers take the method out of the returned object, as both correlators do
    // by destructuring.
    async correlatePullRequests(
      this: void,
      taskId: string,
      links: readonly TaskPrLink[],
    ): Promise<TaskPullRequestCorrelation> {
      const read = await Promise.all(links.map(async (link) => ({ link, result: await reads.readPrLink(link) })))
      logRateLimits(taskId, read)
      // Uses the complete list only if there is one at this moment; this step doesn't wait for it.
      // Without it, the links are assembled from their own reads.
      return assemblePullRequests(read, parts.provider.peekCompletePullRequests()?.result ?? {})
    },
    async correlateIssues(
      this: void,
      task: TaskSummary,
      links: readonly TaskIssueLink[],
    ): Promise<TaskIssueCorrelation> {
      // Two worktrees of one repository give one path, and a repository without a known path is
      // left out.
      const repoPaths = [...new Set(task.worktreeEntries.flatMap(({ repoId }) => cache.repoPathOf(repoId) ?? []))]
      const read = await Promise.all(
        links.map(async (link) => ({ link, result: await reads.readIssueLink(link, repoPaths) })),
      )
      logRateLimits(task.id, read)
      return assembleIssues(read)
    },
  }
}

export function createTaskLinkCorrelator(parts: CorrelationParts & HostReads): TaskLinkCorrelator {
  const { db, git } = parts

  async function readLinkCheckouts(taskId: string, cache: CorrelationCache): Promise<{ links: LinkCheckout[] }> {
    const task = db.getTaskSummary(taskId)
    // A task that doesn't exist has no checkouts here, whereas `resolveTaskLinkCorrelations`
    // rejects its request.
    if (!task) return { links: [] }
    const candidates = toTaskSummary(task).prLinks.flatMap((link) => prCheckoutCandidate(link) ?? [])
    const checkouts = await findCheckouts(git, cache, task.worktreeEntries, candidates)
    return { links: [...checkouts].map(([url, checkout]) => ({ url, checkout })) }
  }

  return {
    resolveTaskLinkCorrelations(requests) {
      // The cache and the link reads must both be built from these wrapped parts. Built from
      // `parts`, they would wait for slow hosts again.
      const batchParts = withHostPatience(parts)
      const cache = createCorrelationCache(batchParts)
      const { correlatePullRequests, correlateIssues } = createLinkCorrelation(batchParts, cache)

      async function withCheckouts(task: TaskSummary): Promise<TaskPullRequestCorrelation> {
        const correlation = await correlatePullRequests(task.id, task.prLinks)
        const candidates = correlation.pullRequests.map(({ entry }) => candidateOfRow(entry))
        const checkouts = await findCheckouts(git, cache, task.worktreeEntries, candidates)
        const pullRequests = correlation.pullRequests.map((found) => {
          // Checkouts are matched by the address of the pull request that was read. One without a
          // checkout gets no `checkout` field at all, rather than an undefined one.
          const checkout = checkouts.get(found.entry.pullRequest.url)
          return { ...found, ...(checkout && { checkout }) }
        })
        return { ...correlation, pullRequests }
      }

      // A missing task throws inside its own request, so the others in the batch still get their
      // results.
      return Promise.allSettled(
        requests.map(async ({ taskId, kind }): Promise<TaskLinkCorrelation> => {
          const task = toTaskSummary(requireTask(db, taskId))
          const { prLinks, issueLinks } = task
          // `null` means that the task has no links of this kind, and nothing is read then. Links
          // that led to no item give a correlation with an empty list instead.
          return kind === 'pr'
            ? { taskId, kind, pullRequests: prLinks.length > 0 ? await withCheckouts(task) : null }
            : { taskId, kind, issues: issueLinks.length > 0 ? await correlateIssues(task, issueLinks) : null }
        }),
      )
    },

    getTaskPrLinkCheckouts: (taskId) => readLinkCheckouts(taskId, createCorrelationCache(parts)),

    getTaskPrLinkCheckoutsBatch(taskIds) {
      // Worktrees of different tasks are often in the same repository, so one cache serves the
      // whole batch.
      const cache = createCorrelationCache(parts)
      return Promise.allSettled(taskIds.map((taskId) => readLinkCheckouts(taskId, cache)))
    },
  }
}
