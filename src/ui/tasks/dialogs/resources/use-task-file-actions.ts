/*
 * Builds the menu handlers for a task's files: the ones for outside programs are passed on as they
 * come, and the two that save run in the background and report a failure through one shared
 * function.
 */
import { saveFileCopy } from '#ui/changes/files/save-file-copy.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { resourceLabel } from '#ui/work/rows/resource-label.ts'
import type { ResourceMenuHandlers } from '#ui/tasks/resources/actions/resource-menu-sections.ts'
import { useOutsideFileActions } from '#ui/changes/files/use-outside-file-actions.ts'
import { saveNoteAsFile } from '#ui/tasks/resources/notes/save-note-as-file.ts'

type FileActions = Pick<ResourceMenuHandlers, 'onOpenWithDefaultApp' | 'onReveal' | 'onSaveFile' | 'onSaveNote'>

const tellSaveFailed = (err: Error) => reportTaskFailure('files.saveFailed', err)

/** What can be done with the files of a task. They open only in a window on the computer that has them. */
export function useTaskFileActions(): FileActions {
  const t = useTranslation()
  const client = useBackendClient()
  const outside = useOutsideFileActions()
  return {
    ...outside,
    // Returns before the copy is done. The promise isn't handed to the menu, so the catch here is
    // what keeps a failure from going unhandled.
    onSaveFile({ path, name }) {
      saveFileCopy(client, path, { name }).catch(tellSaveFailed)
    },
    // The file is named after the label that the note has in the current language.
    onSaveNote(note, content) {
      saveNoteAsFile(resourceLabel(t, note), content).catch(tellSaveFailed)
    },
  }
}
