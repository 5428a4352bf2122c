import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AddFolderError, useAddFolderAsRepository, type AddedFolder } from '#ui/providers/data/add-folder.ts'

/** Asks for a folder, and answers the place that it is. A failure is told here. */
export function useFolderChoice(): { choose: () => Promise<AddedFolder | undefined>; isPending: boolean } {
  const t = useTranslation()
  const { addFromFolder, isPending } = useAddFolderAsRepository()
  async function choose(): Promise<AddedFolder | undefined> {
    try {
      return await addFromFolder()
    } catch (err) {
      const path = err instanceof AddFolderError ? err.path : ''
      toast.error({ title: t('taskDetail.addDialog.locationList.openFailed', { path }), cause: err })
      return undefined
    }
  }
  return { choose, isPending }
}

/** Opens a folder for a button, and hands the place over. */
export function useOpenFolderPick(onAdded: (added: AddedFolder) => void): { pick: () => void; isPending: boolean } {
  const { choose, isPending } = useFolderChoice()
  async function run(): Promise<void> {
    const added = isPending ? undefined : await choose()
    if (added) onAdded(added)
  }
  return { pick: () => void run(), isPending }
}
