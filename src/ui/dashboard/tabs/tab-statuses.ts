import { sessionBucket } from '#common/attention/session-buckets.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import type { TabStatus } from '#ui/shell/frame/tabs/strip-overflow.ts'
import type { DashboardTaskRow } from '../model/task-rows.ts'
import { readDashboardTabState } from './tab-state.ts'

/** The most pressing thing that any of these tasks wants. */
export function statusOfRows(rows: readonly DashboardTaskRow[]): TabStatus | undefined {
  const found = new Set(
    rows.flatMap(({ task, sessions }) => (task.status === 'archived' ? [] : sessions.map(sessionBucket))),
  )
  if (found.has('blocked')) return 'answer'
  if (found.has('failed')) return 'failed'
  if (found.has('unread')) return 'unread'
  return found.has('working') ? 'working' : undefined
}

/** By tab id. A tab that shows only some of the tasks says nothing of the others. */
export function tabStatuses(
  tabs: readonly DashboardView[],
  rows: readonly DashboardTaskRow[],
): ReadonlyMap<string, TabStatus> {
  const status = statusOfRows(rows)
  return new Map(
    tabs.flatMap(({ id, type, state }) => {
      const { filters, anyOf, q } = readDashboardTabState(type, state)
      return status && type === 'tasks' && !filters && !anyOf && !q ? [[id, status] as const] : []
    }),
  )
}
