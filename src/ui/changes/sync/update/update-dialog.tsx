/*
 * Shows the update view in a dialog that is tied to the branch it was opened for. It remembers the
 * first branch that the worktree status reports and calls `onClose` by itself once the worktree
 * moves away from it or no target exists.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { SyncOperation } from '#common/git/branch-sync.ts'
import { Dialog, DialogContent } from '#ui/components/primitives/dialog/dialog.tsx'
import { useSyncDetect } from '#ui/work/git/sync-reads.ts'
import { useWorktreeStatus } from '#ui/work/git/worktree-git-state.ts'
import { UpdateView } from './update-view.tsx'
import styles from './update.module.css'

interface UpdateDialogProps {
  worktreePath: string
  /** The one that the person asked for. */
  operation: SyncOperation
  onClose: () => void
}

/** The update of a worktree's branch, where no panel beside it can show that. */
export function UpdateDialog({ worktreePath, operation, onClose }: UpdateDialogProps) {
  const status = useWorktreeStatus(worktreePath)
  const { data: detection } = useSyncDetect(worktreePath)
  const current = status && !status.detached ? status.branch : undefined
  // Keeps only the first known branch. If the status is still loading, the line below that calls
  // `keepBranch` fills it in once, during render.
  const [branch, keepBranch] = useState(current)
  const [isRunning, setRunning] = useState(false)
  if (branch === undefined && current !== undefined) keepBranch(current)
  // Opened on `a`, the dialog is over once the status says `b`, a detached head or a git operation
  // in progress. A status that is still loading ends nothing.
  const isOver = Boolean(
    status && (status.detached || status.operation || (branch !== undefined && branch !== current)),
  )
  // Undefined means still detecting; only a null target is a final no.
  const hasNoTarget = detection !== undefined && detection.target === null
  // Lets the effect call the latest `onClose` without running again whenever the parent passes a
  // new function.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    if (isOver || hasNoTarget) close()
  }, [isOver, hasNoTarget])
  if (branch === undefined || !detection?.target) return null
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent
        showCloseButton={false}
        aria-describedby={undefined}
        className={styles.dialog}
        onEscapeKeyDown={(event) => isRunning && event.preventDefault()}
      >
        <UpdateView
          dialog
          worktreePath={worktreePath}
          branch={branch}
          detection={detection}
          preferredOperation={operation}
          onRunningChange={setRunning}
          onClose={onClose}
        />
      </DialogContent>
    </Dialog>
  )
}
