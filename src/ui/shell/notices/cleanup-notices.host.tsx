/*
 * Turns two backend events into toasts for as long as it is mounted, and draws nothing itself. The
 * wording comes from the describe functions, which are given the repositories and tasks in the
 * query cache.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { showToast, toast } from '#ui/components/toasts/toast.tsx'
import { tasksQuery } from '#ui/foundation/cache/tasks-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { cachedRepos, cachedTasks } from '#ui/foundation/helpers/place-context.ts'
import { useRevealTask } from '#ui/foundation/routes/show-task.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { describeCleanupFailures, describeWorktreeDeleteFailure } from './cleanup-notices.tsx'

/** Worktrees are removed after the request was answered, so only an event can say that it failed. */
function CleanupNotices() {
  const { app, events } = useBackendClient()
  const queryClient = useQueryClient()
  const revealTask = useRevealTask()
  useEffect(() => {
    const stops = [
      events.onTaskCleanupFailed((failed) => {
        const { variant, options } = describeCleanupFailures(failed, cachedRepos(queryClient), translate)
        showToast(variant, options)
      }),
      events.onWorktreeDeleteFailed(async (failure) => {
        // Tasks serve only to name the one that holds the lock, so they are fetched just for a
        // locked worktree with nothing cached. prefetchQuery doesn't throw: after a failed fetch
        // the toast still appears, without a name.
        if (failure.lockReason && !cachedTasks(queryClient)) {
          await queryClient.prefetchQuery(tasksQuery({ app }))
        }
        const { message, task } = describeWorktreeDeleteFailure(failure, cachedTasks(queryClient) ?? [], translate)
        const label = translate('taskDetail.wtDelete.openTask')
        toast.error({
          title: translate('taskDetail.wtDelete.failedTitle'),
          message,
          actions: task ? [{ label, effect: 'leaves', onClick: () => revealTask({ taskId: task.id }) }] : [],
        })
      }),
    ]
    // Ends both subscriptions on unmount or before the effect runs again; otherwise one event
    // would raise several toasts.
    return () => stops.forEach((stop) => stop())
  }, [app, events, queryClient, revealTask])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: CleanupNotices } satisfies HostSlot
