/*
 * Lets the user choose files and adds them to a task. The picker answers either with a path, which
 * is registered and then bound to the task, or with file contents, which are uploaded. Both ways
 * go through `addOne`, which announces the outcome for each file, and both end by refreshing the
 * task's resources.
 */
import { useQueryClient } from '@tanstack/react-query'
import { FilePlus } from 'lucide-react'
import { useState } from 'react'
import { baseName } from '#common/text/base-name.ts'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFileAccess } from '#ui/session/composer/attachments/file-access.ts'
import { createAttachmentUploader, uploadPromptFile } from '#ui/session/composer/attachments/uploader.ts'
import type { ResourceWriteAnnouncer } from '#ui/tasks/dialogs/list/write-announcer.ts'
import { rememberChosenFile, useStartFolderResolver } from '#ui/work/files/start-folder.ts'
import styles from './pickers.module.css'

interface FileFormProps {
  taskId: string
  announcer: ResourceWriteAnnouncer
}

/** Adds a file where it lies. One that only this device has is copied into the task. */
export function FileForm({ taskId, announcer }: FileFormProps) {
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const access = useFileAccess()
  const { pickAttachment } = useDirectoryPicker()
  const findStartFolder = useStartFolderResolver(taskId)
  const [isAdding, setAdding] = useState(false)

  // Turns a failure into an announcement in place of a rejection. `choose` relies on this: one
  // failed file neither stops the others nor skips the steps that follow.
  async function addOne(name: string, add: () => Promise<unknown>): Promise<void> {
    try {
      await add()
      announcer.landed('added', name)
    } catch (err) {
      announcer.failed('taskDetail.resources.row.addFailed', name, err instanceof Error ? err.message : '')
    }
  }
  async function choose(): Promise<void> {
    const defaultPath = await findStartFolder()
    const choice = await pickAttachment({ title: t('taskDetail.addDialog.file.choose'), defaultPath })
    // The picker was closed without a choice. The button is not loading yet, so there is nothing
    // to reset.
    if (!choice) return
    setAdding(true)
    if (choice.kind === 'path') {
      // Remembered before the add is tried, so a failed add does not lose it.
      rememberChosenFile(choice.path)
      await addOne(baseName(choice.path), async () => {
        // One after the other, because binding needs the id that registering returns. A failure in
        // either is announced once, under the file's name.
        const { id } = await client.app.addFsResource({ path: choice.path })
        await client.app.bindTaskFsResource(taskId, id)
      })
    } else {
      const uploader = createAttachmentUploader(client, access)
      const target = { kind: 'task', taskId } as const
      // The files upload side by side through one uploader, and the button keeps loading until the
      // last has landed or failed.
      await Promise.all(choice.files.map((file) => addOne(file.name, () => uploadPromptFile(file, target, uploader))))
    }
    setAdding(false)
    // Runs after failures as well, since some of the files may have landed.
    void queryClient.invalidateQueries({ queryKey: queryKeys.taskResources(taskId) })
  }
  return (
    <div className={styles.fileForm}>
      <Button variant="primary" autoFocus loading={isAdding} onClick={() => void choose()}>
        <FilePlus aria-hidden />
        {t('taskDetail.addDialog.file.choose')}
      </Button>
      <p>{t('taskDetail.addDialog.file.help')}</p>
    </div>
  )
}
