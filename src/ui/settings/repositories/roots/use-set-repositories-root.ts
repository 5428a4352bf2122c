/*
 * Saves the root folder for repositories and then has the backend scan it. The setter waits for
 * the save before it starts the scan, whose outcome is told in a toast. Overlapping calls for the
 * same folder share one promise, which is kept in a variable of the module and so holds across all
 * components that use the hook.
 */
import { useQueryClient } from '@tanstack/react-query'
import type { RepositoriesScan } from '#common/repositories/catalog.ts'
import { settings } from '#contract/settings/values.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'

const { key } = settings['defaults.repositories-root']

/** The call that is under way: a second one for the same folder joins it. */
let current: { path: string; done: Promise<void> } | null = null

/** Looks for repositories in the root folder, and tells what came of it. */
export function useScanRepositoriesRoot(): () => Promise<void> {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const report = ({ added, scannedFolder, nothingToScan }: RepositoriesScan) => {
    if (scannedFolder) queryClient.setQueryData(queryKeys.repositoriesRootMissing(scannedFolder), nothingToScan)
    if (nothingToScan) toast.warning({ title: t('settings.repositoriesRoot.missing', { folder: scannedFolder ?? '' }) })
    else toast.success({ title: t('settings.repositoriesRoot.found', { count: added }) })
  }
  return () =>
    app
      .rescanDefaultRepositoriesRoot()
      .then(report, (err: Error) => reportTaskFailure('settings.repositoriesRoot.scanFailed', err))
}

export function useSetRepositoriesRoot(): (path: string) => Promise<void> {
  const { mutateAsync: set } = useSetSetting()
  const scan = useScanRepositoriesRoot()
  return (path) => {
    if (current?.path === path) return current.done
    // The scan is given no path, so the save has to come first. A failed save skips the scan and
    // rejects for the caller.
    const done = set({ key, value: JSON.stringify(path) })
      .then(scan)
      .finally(() => {
        // A call for another folder may have taken the place meanwhile; comparing the promises
        // keeps this one from clearing the newer entry.
        if (current?.done === done) current = null
      })
    current = { path, done }
    return done
  }
}
