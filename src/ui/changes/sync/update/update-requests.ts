import { useCallback, useEffect, useState, type RefObject } from 'react'
import type { SyncOperation } from '#common/git/branch-sync.ts'

/** Answers whether it takes the request. */
type UpdateView = (worktreeId: string, operation: SyncOperation) => boolean

const views = new Set<UpdateView>()

/** A worktree's branch is to be updated. A panel on screen that shows the worktree takes that; else a dialog is to be opened. */
export const requestUpdate = (worktreeId: string, operation: SyncOperation): boolean =>
  [...views].some((view) => view(worktreeId, operation))

/** The update that a panel shows of its worktree, as long as nothing lies over the panel. */
export function useUpdateRequests(worktreeId: string, panel: RefObject<Element | null>) {
  const [operation, setOperation] = useState<SyncOperation | null>(null)
  useEffect(() => {
    const view: UpdateView = (requested, preferred) => {
      if (requested !== worktreeId || panel.current?.closest('[inert], [aria-hidden=true]')) return false
      setOperation(preferred)
      return true
    }
    views.add(view)
    return () => void views.delete(view)
  }, [worktreeId, panel])
  return { operation, open: setOperation, close: useCallback(() => setOperation(null), []) }
}
