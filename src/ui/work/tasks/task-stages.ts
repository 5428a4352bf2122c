/*
 * Keeps the stages of all tasks as one cached list and merges later changes into it by task id.
 * `applyTaskStageUpdates` writes to the cache only when a row really differs, so repeated updates
 * cause no new list. `useSetTaskStage` sends a chosen stage to the backend but doesn't touch the
 * cache itself.
 */
import { queryOptions, replaceEqualDeep, useQuery, type QueryClient } from '@tanstack/react-query'
import type { TaskStage } from '#common/records/task-stage.ts'
import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { taskAction } from './task-action.ts'

export type TaskStageUpdate = Pick<StoredTaskStage, 'taskId'> & Partial<Omit<StoredTaskStage, 'taskId'>>

/** The stage of each task. Tasks whose work shows none have no row. */
export const taskStagesQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({
    queryKey: queryKeys.taskStages(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listTaskStages(),
    staleTime: Infinity,
  })

export const useTaskStages = () => useQuery(taskStagesQuery(useBackendClient()))

/**
 * Merges changed stages into the cached list. `stage: null` keeps the known stage; `explicit: null` removes the chosen
 * one.
 */
export function applyTaskStageUpdates(queryClient: QueryClient, updates: readonly TaskStageUpdate[]): void {
  const stages = queryClient.getQueryData<readonly StoredTaskStage[]>(queryKeys.taskStages())
  // Without a list there is nothing to merge into. Storing the updates alone would pass for the
  // complete list, which `staleTime: Infinity` would then keep as fresh.
  if (!stages || updates.length === 0) return
  const rows = new Map(stages.map((row) => [row.taskId, row]))
  let changed = false
  for (const update of updates) {
    const { taskId } = update
    const known = rows.get(taskId)
    // `explicit` is compared with undefined because null has a meaning there: if `on-hold` is
    // known and the update says null, `??` alone would bring `on-hold` back.
    const next: StoredTaskStage = {
      taskId,
      stage: update.stage ?? known?.stage ?? null,
      observed: update.observed ?? known?.observed ?? true,
      explicit: (update.explicit === undefined ? known?.explicit : update.explicit) ?? null,
    }
    // A row with neither stage is dropped. Otherwise `replaceEqualDeep` answers `known` itself
    // when both rows are equal in content, which tells a repeat from a change.
    if (next.stage === null && next.explicit === null) {
      // `delete` stands first so that it also runs when `changed` is already true.
      changed = rows.delete(taskId) || changed
    } else if (!known || replaceEqualDeep(known, next) !== known) {
      rows.set(taskId, next)
      changed = true
    }
  }
  if (changed) queryClient.setQueryData(queryKeys.taskStages(), [...rows.values()])
}

interface StageRequest {
  taskId: string
  /** Null removes the chosen stage, so that the task's work decides again. */
  stage: TaskStage | null
  evidenceStage?: TaskStage | null
  /** Only with `on-hold`: what ends the hold. */
  wake?: WakeCondition | null
}

/**
 * The scope is the same for all tasks, so quick successive choices are sent in the order in which
 * they were made.
 */
export const useSetTaskStage = taskAction(
  'taskAction.failed.stage',
  ({ app }, { taskId, stage, evidenceStage, wake }: StageRequest) => {
    // Null is passed on and undefined is left out: `wake: null` alone gives `{ wake: null }`. With
    // neither field given, the call has no third argument.
    const options = { ...(evidenceStage !== undefined && { evidenceStage }), ...(wake !== undefined && { wake }) }
    return Object.keys(options).length > 0 ? app.setTaskStage(taskId, stage, options) : app.setTaskStage(taskId, stage)
  },
  { scope: 'set-task-stage' },
)
