/*
 * Asks for a file as soon as it is mounted, starting in the folder resolved for the route's task,
 * and renders nothing itself. The flow closes before the preview opens.
 */
import { useParams } from '@tanstack/react-router'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { useRunOnce } from '#ui/shell/hooks/use-run-once.ts'
import { rememberChosenFile, useStartFolderResolver } from '#ui/work/files/start-folder.ts'
import { openFilePreview } from '#ui/work/files/file-preview.ts'

/** Lets the person choose any file of the machine, and shows it over the page. */
export default function OpenFile({ onClose }: FlowProps['open-file']) {
  const { pickFilePath } = useDirectoryPicker()
  const findStartFolder = useStartFolderResolver(useParams({ strict: false }).taskId)
  useRunOnce(async () => {
    const path = await pickFilePath({ defaultPath: await findStartFolder() })
    // Comes before the check of `path`, so a cancelled choice ends the flow too.
    onClose()
    if (!path) return
    rememberChosenFile(path)
    openFilePreview({ path })
  })
  return null
}
