import { effectiveStage } from '#common/tasks/completion/effective-stage.ts'
import type { ChecksState } from '#common/tasks/link-facts.ts'
import { isOpenStatus, pullRequestStatus, type PullRequestStatus } from '#common/tasks/link-status.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { currentChecks, knownReviews, noChecksAfterMs } from '../links/snapshots/link-readings.ts'
import { readableEvents } from '../watches/readable-events.ts'

export interface WakeLink {
  url: string
  /** Its binding is not set aside. */
  live: boolean
  /** Its removal can still be undone. */
  removing?: true
  status: PullRequestStatus
  /** Null when unknown, as is `reviewsBy`. */
  checks: ChecksState | null
  /** Orvane reads no checks on some hosts. */
  hasReadableChecks: boolean
  /** It changed a moment ago, perhaps by a push: that it has no checks doesn't mean that none begin. */
  mayGetChecks: boolean
  reviewsBy: string[] | null
}

/** What a wake condition is judged by; only what its kind needs is filled in. */
export interface WakeContext {
  now: number
  selfTaskId: string
  links: WakeLink[]
  /** `waitsForSelf`: it is on hold until this task is done, or until another one is that waits for this task. */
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
