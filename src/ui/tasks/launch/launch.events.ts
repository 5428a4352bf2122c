import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { tasksBeingNamed } from './launch-progress.ts'

/** What a launch tells only once is kept for the pages that ask later. */
export default (({ queryClient }) => {
  for (const family of [queryKeys.taskLaunchPhase, queryKeys.taskSessionSpawnFailure]) {
    queryClient.setQueryDefaults(family('').slice(0, 1), { gcTime: Infinity })
  }
  const setFailure = (taskId: string, failure: unknown) =>
    void queryClient.setQueryData(queryKeys.taskSessionSpawnFailure(taskId), failure)
  return {
    'task-launch-phase'(event) {
      queryClient.setQueryData(queryKeys.taskLaunchPhase(event.taskId), event)
      if (event.phase === 'starting') setFailure(event.taskId, null)
    },
    'task-session-spawn-failed': (failure) => setFailure(failure.taskId, failure),
    'task-sign-in-wait-cancelled': ({ taskId }) => setFailure(taskId, null),
    'task-name-generating'({ taskId, active }) {
      const others = tasksBeingNamed.read().difference(new Set([taskId]))
      tasksBeingNamed.set(active ? others.union(new Set([taskId])) : others)
    },
  }
}) satisfies EventSlot
