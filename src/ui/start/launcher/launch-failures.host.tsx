/*
 * Listens to launch events for as long as it is mounted and writes failures to the query cache
 * under the task's id, where a page opened later can read them. It draws nothing.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** Keeps why a launch can't start its agent, which may be told before the task's page is there. */
function LaunchFailures() {
  const { events } = useBackendClient()
  const queryClient = useQueryClient()
  useEffect(() => {
    // Null replaces an earlier failure once the same task reaches the `starting` phase, so a retry
    // doesn't show the old reason.
    const keep = (taskId: string, failure: unknown) =>
      void queryClient.setQueryData(queryKeys.taskSessionSpawnFailure(taskId), failure)
    const stops = [
      events.onTaskSessionSpawnFailed((failure) => keep(failure.taskId, failure)),
      events.onTaskLaunchPhase(({ taskId, phase }) => phase === 'starting' && keep(taskId, null)),
    ]
    return () => stops.forEach((stop) => stop())
  }, [events, queryClient])
  return null
}

export default { windows: ['main'], gates: 'outside', Component: LaunchFailures } satisfies HostSlot
