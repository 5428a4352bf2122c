import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AddFolderError, useAddFolderAsRepository, type AddedFolder } from '#ui/providers/data/add-folder.ts'

/** Asks for a folder, and hands over the place that it is. */
export function useOpenFolderPick(onAdded: (added: AddedFolder) => void): { pick: () => void; isPending: boolean } {
  const t = useTranslation()
  const { addFromFolder, isPending } = useAddFolderAsRepository()
  async function run(): Promise<void> {
    if (isPending) return
    try {
      const added = await addFromFolder()
      if (added) onAdded(added)
    } catch (err) {
      const path = err instanceof AddFolderError ? err.path : ''
      const message = err instanceof Error ? err.message : undefined
      toast.error({ title: t('taskDetail.addDialog.locationList.openFailed', { path }), message, cause: err })
    }
  }
  return { pick: () => void run(), isPending }
}
