import type { TaskStage } from '#common/records/task-stage.ts'
import { dashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import type { StageRequest } from '#ui/work/tasks/stage-request.ts'
import { decideStageMove, isAside } from '../rules/stage-moves.ts'

/** What is still to be done with a task that was restored. */
export interface RestoreFollowUp {
  target: TaskStage | null
  readOwed: boolean
}

export type AfterRestore =
  | { kind: 'done' | 'wait' }
  /** The task's work is done, so it can't be set aside. */
  | { kind: 'staysDone' }
  | { kind: 'pick'; request: StageRequest }

export function decideAfterRestore(
  { readOwed, target }: RestoreFollowUp,
  row: DashboardTaskRow | undefined,
): AfterRestore {
  if (!row) return { kind: 'done' }
  if (row.task.status === 'archived') return { kind: 'wait' }
  if (target === null) return { kind: readOwed ? 'wait' : 'done' }
  if (row.stage === 'archived') return { kind: 'wait' }
  if (isAside(target) && row.stage === 'done') return { kind: 'staysDone' }
  const decision = decideStageMove(row, target)
  return decision.kind === 'pick' ? decision : { kind: 'done' }
}

const longestWaitMs = 30_000

/** The row of a task as soon as it is no archived one any more; undefined when that doesn't come. */
export function restoredRow(taskId: string): Promise<DashboardTaskRow | undefined> {
  const find = () => dashboardRows.read()?.find(({ id, task }) => id === taskId && task.status !== 'archived')
  return new Promise((resolve) => {
    const finish = (row: DashboardTaskRow | undefined) => {
      stop()
      clearTimeout(timer)
      resolve(row)
    }
    const stop = dashboardRows.subscribe(() => {
      const row = find()
      if (row) finish(row)
    })
    const timer = setTimeout(() => finish(undefined), longestWaitMs)
    const row = find()
    if (row) finish(row)
  })
}
