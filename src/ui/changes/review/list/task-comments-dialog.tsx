/*
 * Shows the comments list in a dialog for a task without worktrees, and leads to one comment if
 * asked. The dialog is open for as long as it is mounted, so the parent has to remove it on
 * onClose.
 */
import { useEffect } from 'react'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { CommentsMode } from './comments-mode.tsx'
import { revealInList } from './reveal-in-list.ts'

interface TaskCommentsDialogProps {
  taskId: string
  /** The comment that the person asked for. */
  revealedId: string | undefined
  onClose: () => void
}

/**
 * One shared array, because CommentsMode has `worktrees` among the dependencies of its memo: a new
 * one per render would group the comments anew.
 */
const noWorktrees: readonly ChangesWorktree[] = []
const doNothing = () => {}

/** The comments of a task that has no worktree any more. */
export function TaskCommentsDialog({ taskId, revealedId, onClose }: TaskCommentsDialogProps) {
  const t = useTranslation()
  // The rows may still be loading at this point; revealInList then remembers the id until the row
  // is drawn.
  useEffect(() => {
    if (revealedId !== undefined) revealInList(revealedId)
  }, [revealedId])
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t('changesOverlay.modeComments')}</DialogTitle>
        </DialogHeader>
        <CommentsMode
          taskId={taskId}
          worktree={undefined}
          worktrees={noWorktrees}
          onOpenComment={doNothing}
          closeView={onClose}
        />
      </DialogContent>
    </Dialog>
  )
}
