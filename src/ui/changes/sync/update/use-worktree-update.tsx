/*
 * Offers an update to whatever answers `requestUpdate` for the worktree, and keeps a path and
 * operation in state only when nothing does. That state drives the returned `dialog`, so a caller
 * has to render it for the fallback to be seen.
 */
import { useCallback, useState, type ReactNode } from 'react'
import type { SyncOperation } from '#common/git/branch-sync.ts'
import { changesViews } from '#ui/changes/changes-views.ts'
import { requestUpdate } from './update-requests.ts'

interface UpdatedWorktree {
  worktreeId: string
  path: string | null
}

/** Brings a worktree's branch up to date in the panel that shows it, and without one in a dialog. */
export function useWorktreeUpdate(): {
  update: (worktree: UpdatedWorktree, operation: SyncOperation) => void
  dialog: ReactNode
} {
  const [shown, show] = useState<{ path: string; operation: SyncOperation } | null>(null)
  const { UpdateDialog } = changesViews
  const update = useCallback(({ worktreeId, path }: UpdatedWorktree, operation: SyncOperation) => {
    // A null path leaves a declined request without effect, as the dialog can't open without one.
    if (!requestUpdate(worktreeId, operation) && path !== null) show({ path, operation })
  }, [])
  return {
    update,
    dialog: shown && UpdateDialog && (
      <UpdateDialog worktreePath={shown.path} operation={shown.operation} onClose={() => show(null)} />
    ),
  }
}
