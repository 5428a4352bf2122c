/*
 * Takes a folder from the picker to the backend and then opens the view that fits the kind of
 * result. Refusals and thrown errors both end as a toast, so the returned function does not reject
 * for a failed add.
 */
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { RepositoriesView } from '../page-view.ts'

/**
 * Keyed by the result kinds that are neither a repository nor a folder, so the last branch below
 * can look up its message directly.
 */
const refusals = {
  missing: 'taskDetail.addDialog.locationList.pathMissing',
  'not-directory': 'taskDetail.addDialog.locationList.pathNotDirectory',
} as const

/** Lets the person choose a folder, adds it to the catalogue and shows it. A repository is added as one. */
export function useAddFolder(open: (view: RepositoriesView) => void): () => Promise<void> {
  const t = useTranslation()
  const { app } = useBackendClient()
  const { pick } = useDirectoryPicker()
  return async () => {
    const path = await pick({ title: t('settings.locations.addFolder') })
    // No path means that nothing was chosen, which ends quietly.
    if (!path) return
    try {
      const added = await app.addLocationByPath(path)
      if (added.kind === 'repo') open({ kind: 'repo', id: added.repo.id })
      else if (added.kind === 'folder') open({ kind: 'folder', id: added.resource.id })
      else toast.error({ title: t(refusals[added.kind], { path }) })
    } catch (err) {
      toast.error({ title: t('taskDetail.addDialog.locationList.openFailed', { path }), cause: err })
    }
  }
}
