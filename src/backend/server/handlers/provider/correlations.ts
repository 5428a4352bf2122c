/*
 * Answers batches of questions about the pull requests and issues that belong to worktrees and
 * tasks. `links` settles each request of a batch separately, and results are matched to requests
 * by position, so one failure leaves the other answers whole. The two correlation batches also
 * note that provider data was served and log the time they took.
 */
import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, orNull } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

const worktreeRequest = z.object({ repoId: id, worktreeId: id, taskId: orNull(id) })
const linkRequest = z.object({ taskId: id, kind: z.enum(['issue', 'pr']) })

/**
 * A missing result gets a text as well, so that a gap in the results becomes an error in its place
 * and does not throw.
 */
function errorOf(result: PromiseRejectedResult | undefined): string {
  if (!result) return 'No correlation result'
  return result.reason instanceof Error ? result.reason.message : String(result.reason)
}

/**
 * Requests for the pull requests and issues of worktrees and tasks. When one request of a batch fails, there is an
 * `error` in its place.
 */
export function createCorrelationHandlers({
  links,
  providerData: { noteServed },
  logger,
}: Pick<BackendServices, 'links' | 'providerData' | 'logger'>) {
  async function timed<Result>(name: string, count: number, resolve: () => Promise<Result>): Promise<Result> {
    const start = performance.now()
    // Noted before the wait, so it counts even when resolving fails. The latency below is logged
    // only after a success.
    noteServed()
    const result = await resolve()
    logger.child('provider').debug(`${name} latency`, { ms: Math.round(performance.now() - start), count })
    return result
  }

  return {
    getWorktreeCorrelationsBatch: checked([z.array(worktreeRequest)], async (requests) => {
      const results = await timed('getWorktreeCorrelationsBatch', requests.length, () =>
        links.resolveWorktreeCorrelationsBatch(requests),
      )
      // Goes through the requests and not the results: three requests with two results still give
      // three answers, the last with 'No correlation result'.
      return requests.map((request, index) => {
        const result = results[index]
        return {
          ...request,
          ...(result?.status === 'fulfilled' ? { correlations: result.value } : { error: errorOf(result) }),
        }
      })
    }),
    getTaskLinkCorrelations: checked([z.array(linkRequest)], async (requests) => {
      const results = await timed('getTaskLinkCorrelationsBatch', requests.length, () =>
        links.resolveTaskLinkCorrelations(requests),
      )
      return requests.map((request, index) => {
        const result = results[index]
        // A success is the bare value, while a failure repeats the request, so that the page can
        // tell which link it was about.
        return result?.status === 'fulfilled' ? result.value : { ...request, error: errorOf(result) }
      })
    }),
    getTaskPrLinkCheckouts: checked([id], (taskId) => links.getTaskPrLinkCheckouts(taskId)),
    getTaskPrLinkCheckoutsBatch: checked([z.array(id)], async (taskIds) => {
      const results = await links.getTaskPrLinkCheckoutsBatch(taskIds)
      // An error here carries no task id, so a caller has to match it to `taskIds` by its
      // position.
      return results.map((result) => (result.status === 'fulfilled' ? result.value : { error: errorOf(result) }))
    }),
  } satisfies HandlerSet<'provider'>
}
