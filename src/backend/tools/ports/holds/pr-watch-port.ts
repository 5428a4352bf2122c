/*
 * Puts the database, the link refresher and the watch service behind one small interface. A
 * session id leads to its task, a task id to its open pull requests, and the binding id of one of
 * those is what `watch` and `stop` take. Stored records leave here flattened to that id, the
 * address and the identifier.
 */
import { isOpenStatus, pullRequestStatus } from '#common/tasks/link-status.ts'
import type { PrWatchEvent, WatchablePullRequest, WatchedPullRequest } from '#common/tasks/pr-watch.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { PullRequestWatch, WatchResult } from '#backend/tasks/watches/pull-request-watch.ts'
import { readableEvents } from '#backend/tasks/watches/readable-events.ts'
import type { AgentLinkRefresher, LinkRefreshAnswer } from '../links/agent-link-refresher.ts'

export interface PrWatchPort {
  callerTaskId(sessionId: string): string | null
  /** The task's pull requests that are open or drafts. */
  openPullRequests(taskId: string): WatchablePullRequest[]
  /** Reads the task's links again. It never fails. */
  refreshTaskLinks(taskId: string): Promise<LinkRefreshAnswer['status']>
  watch(sessionId: string, bindingId: string, events: readonly PrWatchEvent[]): Promise<WatchResult>
  stop(sessionId: string, bindingId: string): void
  watching(sessionId: string): WatchedPullRequest[]
  /** Whether news in the session's inbox starts a turn. */
  wakesSession(sessionId: string): boolean
}

export function createPrWatchPort({
  db,
  prWatch,
  refreshLinks,
  wakesSession,
}: {
  db: AppDatabase
  prWatch: Pick<PullRequestWatch, 'watch' | 'stop' | 'list'>
  refreshLinks: AgentLinkRefresher
  wakesSession: PrWatchPort['wakesSession']
}): PrWatchPort {
  // Null for an unknown session as well as for one that belongs to no task.
  const callerTaskId = (sessionId: string) => db.getSessionMetadata(sessionId)?.taskId ?? null
  return {
    callerTaskId,
    wakesSession,
    openPullRequests: (taskId) =>
      db
        .listWatchablePrBindings(taskId)
        .filter(({ link }) => isOpenStatus(pullRequestStatus(link)))
        .map(({ id, link: { url, identifier } }) => ({ bindingId: id, url, identifier })),
    // Only the status is passed on; the counts and the message of the answer are dropped.
    refreshTaskLinks: (taskId) =>
      refreshLinks(taskId).then(
        ({ status }) => status,
        () => 'failed',
      ),
    // The task is looked up at the time of the call. A session without one is not turned away
    // here, so the outcome is up to `prWatch`.
    watch: (sessionId, bindingId, events) =>
      prWatch.watch(sessionId, callerTaskId(sessionId) ?? '', { bindingId, events }),
    stop: (sessionId, bindingId) => prWatch.stop(sessionId, bindingId),
    // Callers get the events as `readableEvents` returns them for the link, not the list that the
    // watch holds.
    watching: (sessionId) =>
      prWatch.list(sessionId).map(({ binding: { id, link }, events }) => ({
        bindingId: id,
        url: link.url,
        identifier: link.identifier,
        events: readableEvents(link, events),
      })),
  }
}
