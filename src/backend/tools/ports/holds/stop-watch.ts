import type { WatchedPullRequest } from '#common/tasks/pr-watch.ts'
import { ToolError } from '#backend/tools/tool-error.ts'
import { describePullRequests, selectPullRequest } from './pull-request-reference.ts'

/**
 * Ends the caller's watch of the pull request that `selector` names. Without a selector, it ends the caller's only
 * watch.
 */
export function stopWatch(
  prWatchPort: { watching(sessionId: string): WatchedPullRequest[]; stop(sessionId: string, bindingId: string): void },
  sessionId: string,
  selector: string | undefined,
): { stopped: string; watching: number } {
  const watches = prWatchPort.watching(sessionId)
  if (watches.length === 0) throw new ToolError('You are not watching any pull request.')
  const watch = selectPullRequest(watches, selector, { things: 'watched pull requests', argument: 'pr' })
  if (!watch)
    throw new ToolError(`You are not watching that pull request. You watch: ${describePullRequests(watches)}.`)
  prWatchPort.stop(sessionId, watch.bindingId)
  return { stopped: watch.url, watching: watches.length - 1 }
}
