/*
 * Writes what launch events tell into the query cache, by task id, where `useTaskLaunchPhase` and
 * `useTaskSpawnFailure` read it without a request. The tasks being named go into one set for the
 * page. After a reconnect that set is emptied, and each launch that still seems open is checked
 * against its task.
 */
import type { TaskLaunchPhaseEvent } from '#common/tasks/launch.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { openPhaseOf, tasksBeingNamed } from './launch-progress.ts'

/** What a launch tells only once is kept for the pages that ask later. */
export default (({ client: { app, events }, queryClient }) => {
  // Query keys match by their beginning, so the first part alone covers the phases of all tasks.
  const phasesKey = queryKeys.taskLaunchPhase('').slice(0, 1)
  for (const queryKey of [phasesKey, queryKeys.taskSessionSpawnFailure('').slice(0, 1)]) {
    queryClient.setQueryDefaults(queryKey, { gcTime: Infinity })
  }
  const setFailure = (taskId: string, failure: unknown) =>
    void queryClient.setQueryData(queryKeys.taskSessionSpawnFailure(taskId), failure)

  async function dropEndedLaunch(told: TaskLaunchPhaseEvent) {
    const { taskId } = told
    const queryKey = queryKeys.taskLaunchPhase(taskId)
    const task = await app.getTask(taskId)
    // A task that is gone counts as ended too. If a different event took the place of `told`
    // during the request, the newer one stands.
    if (task?.hasLaunchSession || queryClient.getQueryData(queryKey) !== told) return
    queryClient.setQueryData(queryKey, null)
    setFailure(taskId, null)
  }
  // Nobody tells again what ended while the connection was lost.
  events.onReconnect?.(() => {
    tasksBeingNamed.set(new Set())
    for (const [, told] of queryClient.getQueriesData<TaskLaunchPhaseEvent | null>({ queryKey: phasesKey })) {
      // A phase that is not open, such as `failed`, stays as it is.
      if (told && openPhaseOf(told)) logFailure('looking for the end of a launch', dropEndedLaunch(told))
    }
  })

  return {
    'task-launch-phase'(event) {
      queryClient.setQueryData(queryKeys.taskLaunchPhase(event.taskId), event)
      if (event.phase === 'starting') setFailure(event.taskId, null)
    },
    'task-session-spawn-failed': (failure) => setFailure(failure.taskId, failure),
    'task-sign-in-wait-cancelled': ({ taskId }) => setFailure(taskId, null),
    'task-name-generating'({ taskId, active }) {
      // Taking the id out first serves both cases: it is put back only while the naming goes on.
      const others = tasksBeingNamed.read().difference(new Set([taskId]))
      tasksBeingNamed.set(active ? others.union(new Set([taskId])) : others)
    },
  }
}) satisfies EventSlot
