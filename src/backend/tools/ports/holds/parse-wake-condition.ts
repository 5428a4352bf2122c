import type { WakeCondition } from '#common/tasks/wake.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { parseWakeTime } from '#backend/tasks/holds/wake-validation.ts'
import { isOpenPullRequest } from '#common/tasks/link-status.ts'
import { badArgument } from '#backend/tools/server/refusals.ts'
import { parseToolId } from '#backend/tools/text/tool-ids.ts'
import { describePullRequests, selectPullRequest } from './pull-request-reference.ts'

/** The `until` argument of the task tools, which says when a task is taken up again. */
export interface WakeUntil {
  on: WakeCondition['on']
  /** A pull request of the task, or `any` of them. */
  pr?: string
  task?: string
  at?: string
}

/**
 * Reads a wake condition. `taskId` is the task that is to wait. Whether the condition can ever come true is for the
 * hold service to say.
 */
export function parseWakeCondition(
  db: Pick<AppDatabase, 'listWatchablePrBindings'>,
  taskId: string,
  { on, pr, task, at }: WakeUntil,
): WakeCondition {
  if (on === 'task-done') {
    if (!task) throw badArgument('until.on "task-done" needs task, the task to wait for.')
    return { on, taskId: parseToolId(task, 'task', 'until.task').raw }
  }
  if (on === 'time') {
    if (!at) throw badArgument('until.on "time" needs at, an ISO 8601 date and time.')
    const time = parseWakeTime(at)
    return { on, at: Number.isNaN(time) ? at : new Date(time).toISOString() }
  }
  if (pr?.trim().toLowerCase() === 'any') return { on, anyPr: true }

  const linked = db
    .listWatchablePrBindings(taskId)
    .filter(({ link }) => pr || isOpenPullRequest(link))
    .map(({ id, link }) => ({ bindingId: id, url: link.url, identifier: link.identifier }))
  const found = selectPullRequest(linked, pr, { things: 'linked pull requests', argument: 'until.pr' })
  if (found) return { on, prUrl: found.url }
  throw badArgument(
    linked.length === 0
      ? 'This task has no open pull request to wait for. Link one to it first.'
      : `That pull request is not linked to this task. Pass one of these in until.pr, or "any": ${describePullRequests(linked)}.`,
  )
}
