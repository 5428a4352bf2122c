/*
 * Turns the desktop's show-target messages into navigation of this window's router. The ids in the
 * message choose the page, and failures of the navigation go to the page log.
 */
import { useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { showSession, showTask } from '#ui/foundation/routes/show-task.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** Shows the task or session for which the desktop has brought this window to the front. */
function ShownTargetHost() {
  const router = useRouter()
  useEffect(
    () =>
      getHostBridge()?.window?.onShowTarget?.(({ taskId, sessionId, draft, ...waiting }) => {
        // The most specific target comes first: a task with a draft opens its page with the draft
        // in the search. A session wins over a plain task, and takes the taskId along. A message
        // with neither id does nothing.
        if (taskId && draft) {
          const page = { to: '/task-detail/$taskId', params: { taskId }, search: { draft } }
          logFailure('showing a new session', toPlace(router, 'task', page))
        } else if (sessionId) logFailure('showing a session', showSession(router, { ...waiting, taskId, sessionId }))
        else if (taskId) logFailure('showing a task', showTask(router, { ...waiting, taskId }))
      }),
    [router],
  )
  return null
}

export default { windows: ['main'], gates: 'inside', Component: ShownTargetHost } satisfies HostSlot
