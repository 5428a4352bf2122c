/*
 * Lets rows deep inside a pane open changes, a pull request or a worktree update without handing
 * callbacks down. The host turns the first two into targets for its `open` prop, and the third
 * goes to the update hook, whose dialog it draws after the children.
 */
import { createContext, use, useMemo, type ReactNode } from 'react'
import type { LinkResource, WorktreeResource } from '#common/tasks/task-resources.ts'
import { useWorktreeUpdate } from '#ui/changes/sync/update/use-worktree-update.tsx'
import type { UpdateOperation } from '#ui/work/git/changes-views.ts'
import type { PreviewTarget } from './preview-panes.ts'

/** What rows inside a pane can open there. */
interface PreviewHost {
  openChanges: (worktree: WorktreeResource) => void
  openPullRequest: (link: LinkResource) => void
  openUpdate: (worktree: WorktreeResource, operation: UpdateOperation) => void
}

const PreviewHostContext = createContext<PreviewHost | null>(null)

export function usePreviewHost(): PreviewHost {
  // The context defaults to null, so a row outside a host fails at once with an error.
  const host = use(PreviewHostContext)
  if (!host) throw new Error('This stands in a PreviewPaneHost')
  return host
}

interface PreviewPaneHostProps {
  open: (target: PreviewTarget) => void
  children: ReactNode
}

export function PreviewPaneHost({ open, children }: PreviewPaneHostProps) {
  const { update: openUpdate, dialog } = useWorktreeUpdate()
  // Keeps the context value stable, so its readers do not render again with each render of the
  // host. This holds as long as the caller's `open` keeps its identity.
  const host = useMemo<PreviewHost>(
    () => ({
      openChanges: ({ worktreeId }) => open({ kind: 'changes', worktreeId }),
      // The link's `id` serves as the `linkKey` of the target.
      openPullRequest: ({ id }) => open({ kind: 'link', linkKey: id }),
      openUpdate,
    }),
    [open, openUpdate],
  )
  return (
    <PreviewHostContext value={host}>
      {children}
      {dialog}
    </PreviewHostContext>
  )
}
