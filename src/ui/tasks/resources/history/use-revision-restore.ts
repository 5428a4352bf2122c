/*
 * Restores an earlier version of a note and offers to undo that from the success toast. Both
 * directions go through restore, which sends the version it expects to be the newest, puts the
 * answer into the cache and hands back the new version number. That number is what a later undo
 * must expect.
 */
import { useQueryClient } from '@tanstack/react-query'
import { toast } from '#ui/components/toasts/toast.tsx'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRestoreTaskNoteRevision } from '#ui/work/tasks/notes.ts'
import { putCachedNote, type Note } from '#ui/work/notes/note-edits.ts'

/** Makes an earlier version of a note its newest. Neither that nor taking it back writes over what others have written. */
export function useRevisionRestore(taskId: string, note: Note, onRestored: () => void) {
  const t = useTranslation()
  const queryClient = useQueryClient()
  const { mutateAsync, isPending } = useRestoreTaskNoteRevision({ failed: null })

  async function restore(version: number, expectedVersion: number) {
    const restored = await mutateAsync({ taskId, noteId: note.id, version, expectedVersion })
    putCachedNote(queryClient, taskId, restored)
    return restored.version
  }
  function tellFailure(title: 'taskDetail.note.changes.undoFailed' | 'taskAction.failed.restoreNote', err: unknown) {
    // A version conflict gets its own wording, which depends on whether the restore or its undo
    // failed; other errors show their own message.
    const isConflict = errorCodeOf(err) === 'version_conflict'
    const conflict = t(
      title === 'taskDetail.note.changes.undoFailed'
        ? 'taskDetail.note.changes.undoConflict'
        : 'taskDetail.note.changes.restoreConflict',
    )
    toast.error({
      title: t(title),
      message: isConflict ? conflict : err instanceof Error ? err.message : '',
      cause: err,
    })
  }

  async function restoreRevision(version: number) {
    // Read before the request, since undo needs the version that was newest at the click. With the
    // note at 7, restoring 3 expects 7; if that makes version 8, undo restores 7 and expects 8.
    const before = note.version
    try {
      const restored = await restore(version, before)
      toast.success({
        title: t('taskDetail.note.changes.restored', { version, restored }),
        actions: [
          {
            label: t('common.undo'),
            // Runs long after the outer try has ended, so it has to catch its own failure.
            async onClick() {
              try {
                await restore(before, restored)
                return true
              } catch (err) {
                tellFailure('taskDetail.note.changes.undoFailed', err)
                return false
              }
            },
          },
        ],
      })
      onRestored()
    } catch (err) {
      tellFailure('taskAction.failed.restoreNote', err)
    }
  }
  return { restoreRevision, isRestoring: isPending }
}
