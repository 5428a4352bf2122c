/*
 * Gives components a function that starts a launch, after gathering from hooks what
 * `startComposerLaunch` needs. The launch runs outside React and reports to `pendingLaunchStore`,
 * so it doesn't depend on the component that asked for it. The preloading hook goes with it, for
 * places from which the task page is likely to be opened next.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useCallback, useEffect } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { openLauncher } from '#ui/foundation/launcher/launcher-state.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { toLauncherSeed } from '../composer/launcher/launcher-seeds.ts'
import { keepInLauncher } from '../composer/new-task/composition.ts'
import type { ComposerLaunchRequest } from './composer-launch-request.ts'
import type { LaunchRetry } from './pending-launch.ts'
import { pendingLaunchStore } from './pending-launches.ts'
import { startComposerLaunch } from './start-launch.ts'

export interface PreparedLaunch {
  request: ComposerLaunchRequest
  taskName: string
  retry: LaunchRetry
}

/** For places where tasks are started: the page that shows the launch is there at once. */
export function usePreloadedTaskPage(): void {
  const taskPage = usePages().find('task-detail')
  // The page may not be found, and `Promise.resolve` turns that case into a settled promise, so
  // `logFailure` is given a promise either way.
  useEffect(() => logFailure('preloading the task page', Promise.resolve(taskPage?.preload())), [taskPage])
}

/** For a caller that shows the launch next. It goes on when the caller is gone. */
export function useStartLaunch(): (launch: PreparedLaunch) => void {
  const { app, git, provider } = useBackendClient()
  const queryClient = useQueryClient()
  const translate = useTranslation()
  return useCallback(
    ({ request, taskName, retry }) => {
      // Comes before the start, because `startComposerLaunch` registers the launch and runs it at
      // once. The store then knows of the coming view before the launch can end, which matters for
      // the choice between view and toast on failure.
      pendingLaunchStore.expectView(request.taskId)
      startComposerLaunch(
        {
          app,
          git,
          provider,
          queryClient,
          toast,
          translate,
          keepSeed: keepInLauncher,
          // `seed` is undefined when `keepSeed` has already put the text back into the launcher;
          // the launcher is then opened without one.
          reopenLaunch: (seed) => openLauncher('scratch', seed && toLauncherSeed(seed)),
        },
        request,
        taskName,
        retry,
      )
    },
    [app, git, provider, queryClient, translate],
  )
}
