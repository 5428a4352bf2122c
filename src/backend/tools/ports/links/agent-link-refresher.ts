/*
 * Refreshes a task's links on request and answers with a status and a sentence within a bounded
 * time. A call first passes a cooldown kept for each task, then races the refresh against a timer.
 * The refresh reads everything once and, where a new pull request may not be listed yet, reads the
 * branches again. `toAnswer` words the outcome.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { LinkRefreshResult } from '#common/tasks/link-refresh.ts'
import type { TaskLinkRefresher } from '#backend/tasks/links/refresh/task-link-refresher.ts'

export interface LinkRefreshAnswer {
  status: 'cooling-down' | 'pending' | 'failed' | 'skipped' | 'refreshed'
  changedLinks: number
  branchChanged: boolean
  /** Present only with the status `cooling-down`. */
  retryAfterMs?: number
  message: string
}

/** Refreshes the links of a task for an agent, which may ask in a loop and must not wait long. */
export type AgentLinkRefresher = (taskId: string) => Promise<LinkRefreshAnswer>

const callCooldownMs = 15_000
const defaultTimes = { betweenPassesMs: 3_000, pendingAfterMs: 20_000 }

export function createAgentLinkRefresher({
  refresher,
  hasPullRequestLink,
  now = Date.now,
  times = defaultTimes,
}: {
  refresher: Pick<TaskLinkRefresher, 'refreshNow'>
  hasPullRequestLink: (taskId: string) => boolean
  now?: () => number
  times?: typeof defaultTimes
}): AgentLinkRefresher {
  // The time of the last accepted call by task id, shared by all calls of one refresher and held
  // in memory.
  const calledAt = new Map<string, number>()

  async function refresh(taskId: string): Promise<LinkRefreshAnswer> {
    const pass = (parts: 'all' | 'branches') =>
      refresher.refreshNow(taskId, { reason: 'agent-request', bypassFloor: true, parts })
    const first = await pass('all')
    // A skipped pass refreshed nothing, so the agent may ask again at once.
    if (first.status === 'skipped') calledAt.delete(taskId)
    // A host lists a pull request a moment after it was opened, which is when agents ask.
    const mayBeEarly = first.status === 'refreshed' && first.rateLimitedProviderIds.length === 0
    // The link is looked for after the first pass, so a pull request that this pass has just
    // linked makes the second one needless.
    if (!mayBeEarly || hasPullRequestLink(taskId)) return toAnswer(first)
    await wait(times.betweenPassesMs, undefined, { ref: false })
    const second = await pass('branches')
    // The order of the spreads matters: the merged counts come last, or those of a single pass
    // would replace them. One changed link in each pass gives 2.
    return toAnswer({
      ...second,
      // A task of issues alone has no branches to read, and was refreshed all the same.
      ...(second.status === 'skipped' && first),
      changedLinks: first.changedLinks + second.changedLinks,
      branchChanged: first.branchChanged || second.branchChanged,
    })
  }

  return async (taskId) => {
    const time = now()
    // Clearing expired entries of all tasks keeps the map small and means that an entry found
    // below is still cooling down. At exactly 15,000 ms it is gone.
    for (const [id, at] of calledAt) if (time - at >= callCooldownMs) calledAt.delete(id)
    const before = calledAt.get(taskId)
    // A refused call does not restart the cooldown.
    if (before !== undefined) return coolingDown('Called too recently', before + callCooldownMs - time)
    // Noted before the first await, so the second of two simultaneous calls is refused.
    calledAt.set(taskId, time)
    const message = 'Still refreshing; results will appear in Orvane shortly.'
    const pending: LinkRefreshAnswer = { status: 'pending', ...nothingChanged, message }
    // Losing the race does not cancel the refresh, which goes on in the background. If it rejects
    // before the timer ends, the caller gets the rejection; later, it goes unnoticed.
    return Promise.race([refresh(taskId), wait(times.pendingAfterMs, pending, { ref: false })])
  }
}

const nothingChanged = { changedLinks: 0, branchChanged: false }

/**
 * Seconds are rounded up so that nobody returns too early: 1,200 ms reads as 2 s. An undefined
 * delay becomes 15 s.
 */
const coolingDown = (reason: string, retryAfterMs = callCooldownMs, changes = nothingChanged): LinkRefreshAnswer => ({
  status: 'cooling-down',
  ...changes,
  retryAfterMs,
  message: `${reason}; try again in ${Math.ceil(retryAfterMs / 1000)} s.`,
})

function toAnswer(result: LinkRefreshResult): LinkRefreshAnswer {
  const { status, changedLinks, branchChanged, retryAfterMs } = result
  const changes = { changedLinks, branchChanged }
  // Tested before the status, so a limited pass reads as `cooling-down` even when it refreshed
  // something; its changes are kept.
  if (result.rateLimitedProviderIds.length > 0) {
    return coolingDown('A provider is limiting requests', retryAfterMs, changes)
  }
  if (status === 'cooling-down') return coolingDown('Refreshed too recently', retryAfterMs, changes)
  const messages = {
    failed: 'The refresh failed; try again shortly.',
    skipped: 'Nothing to refresh: the task is archived, holds no worktree, PR or issue, or Orvane is signed out.',
    refreshed: describeChanges(result),
  }
  return { status, ...changes, message: messages[status] }
}

function describeChanges({ changedLinks, branchChanged, branchesProven }: LinkRefreshResult): string {
  const changes = [
    ...(changedLinks > 0 ? [`${changedLinks} ${changedLinks === 1 ? 'link' : 'links'} changed`] : []),
    ...(branchChanged ? ['branch pull requests changed'] : []),
  ]
  if (changes.length > 0) {
    return `Refreshed. ${changes.join('; ')}.${branchesProven ? '' : ' Some branch pull requests could not be read yet.'}`
  }
  return branchesProven
    ? 'Refreshed. Nothing changed.'
    : 'Refreshed, but some branch pull requests could not be read yet.'
}
