import { skipToken, useQuery, type QueryClient } from '@tanstack/react-query'
import type { TaskLaunchPhaseEvent, TaskSpawnFailedEvent } from '#common/tasks/launch.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { onQuerySuccess } from '#ui/foundation/cache/on-query-success.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { cachedTask } from '#ui/foundation/helpers/place-context.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** What the back end has told of a launch that it has taken. Nobody can be asked for it later. */
const toldOnly = { queryFn: skipToken, staleTime: Infinity, gcTime: Infinity } as const

const openPhases = ['preparing', 'starting', 'awaiting-sign-in'] as const
export type OpenLaunchPhase = (typeof openPhases)[number]
export const openPhaseOf = (told: TaskLaunchPhaseEvent | null | undefined): OpenLaunchPhase | undefined =>
  openPhases.find((phase) => phase === told?.phase)

/** How far the back end is with the task's launch. Nothing while there is none. */
export function useTaskLaunchPhase(taskId: string): OpenLaunchPhase | undefined {
  const { data } = useQuery<TaskLaunchPhaseEvent | null>({ queryKey: queryKeys.taskLaunchPhase(taskId), ...toldOnly })
  return openPhaseOf(data)
}

/** Why the task's agent did not start. With `awaitingSignIn` it starts once somebody has signed in. */
export const useTaskSpawnFailure = (taskId: string): TaskSpawnFailedEvent | undefined =>
  useQuery<TaskSpawnFailedEvent | null>({ queryKey: queryKeys.taskSessionSpawnFailure(taskId), ...toldOnly }).data ??
  undefined

/** The tasks that are being given a name. */
export const tasksBeingNamed = createPageValue<ReadonlySet<string>>(new Set())
export const useIsTaskBeingNamed = (taskId: string): boolean => usePageValue(tasksBeingNamed).has(taskId)

/** A launch counts as a start from its beginning on, also one that will fail. */
export const hasHadSession = ({ notStarted, hasLaunchSession }: TaskSummary) => !notStarted && !hasLaunchSession

/**
 * Whether a launch whose answer was lost is one for good. A task is there while its places are prepared, and goes again when
 * none of them can be.
 */
export function isFoundLaunchKept(queryClient: QueryClient, taskId: string): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const phaseKey = queryKeys.taskLaunchPhase(taskId)
  let wasListed = false
  function judge() {
    const told = queryClient.getQueryData<TaskLaunchPhaseEvent | null>(phaseKey)
    const task = cachedTask(queryClient, taskId)
    wasListed ||= task !== undefined
    // Without a session, it was the preparation that failed.
    if (told && told.phase !== 'preparing') resolve(told.phase !== 'failed' || told.sessionId !== undefined)
    // Events that came while the connection was lost are not told again.
    else if (task && (task.worktreeEntries.length > 0 || hasHadSession(task))) resolve(true)
    else if (!task && wasListed) resolve(false)
  }
  const stops = [queryKeys.tasks(), phaseKey].map((key) => onQuerySuccess(queryClient, key, judge))
  judge()
  return promise.finally(() => stops.forEach((stop) => stop()))
}
