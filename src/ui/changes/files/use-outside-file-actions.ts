import { useOutsideApps } from '#ui/session/transcript/rows/content/files/open-file.ts'
import { useRevealInFileManager } from '#ui/shell/hosts/host-operations.ts'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'

type FileAction = (file: { path: string }) => void

/** What other programs can do with a file: only in a window on the computer that has it. */
export function useOutsideFileActions(): { onOpenWithDefaultApp?: FileAction; onReveal?: FileAction } {
  const { openFileWithDefaultApp: open, revealInFileManager: canReveal } = useOutsideApps() ?? {}
  const { mutate: reveal } = useRevealInFileManager()
  return {
    ...(open && {
      onOpenWithDefaultApp: ({ path }) =>
        void open(path).catch((err: Error) => reportTaskFailure('fileLink.openFailed', err)),
    }),
    ...(canReveal && { onReveal: ({ path }) => reveal(path) }),
  }
}
