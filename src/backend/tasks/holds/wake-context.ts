import { effectiveStage } from '#common/tasks/completion/effective-stage.ts'
import type { ChecksState } from '#common/tasks/link-facts.ts'
import { isOpenStatus, pullRequestStatus, type PullRequestStatus } from '#common/tasks/link-status.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { currentChecks, knownReviews, noChecksAfterMs } from '../links/snapshots/link-readings.ts'
import { readableEvents } from '../watches/readable-events.ts'

export interface WakeLink {
  url: string
  /** Whether the link is live, and not set aside. */
  live: boolean
  /** Set while the link's removal can still be undone. */
  removing?: true
  status: PullRequestStatus
  /** The state of the checks; null when unknown. `reviewsBy` is null then, too. */
  checks: ChecksState | null
  /** Whether Orvane can read checks on the item's host. */
  hasReadableChecks: boolean
  /** Whether checks may still begin, because the pull request changed a moment ago, perhaps by a push. */
  mayGetChecks: boolean
  reviewsBy: string[] | null
}

/** The facts by which a wake condition is judged. Only those that its kind needs are filled in. */
export interface WakeContext {
  now: number
  selfTaskId: string
  links: WakeLink[]
  /**
   * The tasks that the condition names. `waitsForSelf`: such a task is on hold until this one is done, or until another
   * one that waits for this one.
   */
  tasks: ReadonlyMap<string, { archived: boolean; done: boolean; waitsForSelf: boolean }>
}

export const isOpenLink = ({ live, status }: WakeLink): boolean => live && isOpenStatus(status)

function waitsFor(db: AppDatabase, taskId: string, awaitedId: string): boolean {
  const passed = new Set<string>()
  for (let id: string | undefined = taskId; id !== undefined && !passed.has(id);) {
    passed.add(id)
    const wake: WakeCondition | undefined = db.getTaskHold(id)?.wake
    id = wake?.on === 'task-done' ? wake.taskId : undefined
    if (id === awaitedId) return true
  }
  return false
}

export function buildWakeContext(db: AppDatabase, taskId: string, wake: WakeCondition, now: number): WakeContext {
  const context: WakeContext = { now, selfTaskId: taskId, links: [], tasks: new Map() }
  if (wake.on === 'time') return context
  if (wake.on === 'task-done') {
    const target = db.getTaskSummary(wake.taskId)
    if (!target) return context
    const done = effectiveStage(db.getTaskStage(target.id)) === 'done'
    const waitsForSelf = waitsFor(db, target.id, taskId)
    return { ...context, tasks: new Map([[target.id, { archived: target.status === 'archived', done, waitsForSelf }]]) }
  }
  const links = db
    .listTaskLinks(taskId)
    .filter(({ link }) => link.kind === 'pr')
    .map(({ link, bindingState }): WakeLink => ({
      url: link.url,
      live: bindingState !== 'archived',
      ...(bindingState === 'removing' && { removing: true }),
      status: pullRequestStatus(link),
      checks: currentChecks(link),
      hasReadableChecks: readableEvents(link, ['checks']).length > 0,
      mayGetChecks: now - Date.parse(link.providerUpdatedAt ?? '') < noChecksAfterMs,
      reviewsBy: knownReviews(link),
    }))
  return { ...context, links }
}
