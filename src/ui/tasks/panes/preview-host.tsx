import { createContext, use, useMemo, type ReactNode } from 'react'
import type { LinkResource, WorktreeResource } from '#common/tasks/task-resources.ts'
import { useWorktreeUpdate } from '#ui/changes/sync/update/use-worktree-update.tsx'
import type { UpdateOperation } from '#ui/tasks/resources/changes-views.ts'
import type { PreviewTarget } from './preview-panes.ts'

/** What rows inside a pane can open there. */
export interface PreviewHost {
  taskId: string
  changesOpen: (worktree: WorktreeResource) => boolean
  openChanges: (worktree: WorktreeResource) => void
  openPullRequest: (link: LinkResource) => void
  openUpdate: (worktree: WorktreeResource, operation: UpdateOperation) => void
  revealTerminal: (terminalId: string) => void
  openDraft: () => void
  sessionLaunchKeys: string | undefined
}

const PreviewHostContext = createContext<PreviewHost | null>(null)

export function usePreviewHost(): PreviewHost {
  const host = use(PreviewHostContext)
  if (!host) throw new Error('This stands in a PreviewPaneHost')
  return host
}

interface PreviewPaneHostProps extends Pick<
  PreviewHost,
  'taskId' | 'revealTerminal' | 'openDraft' | 'sessionLaunchKeys'
> {
  pane: {
    target: PreviewTarget | null
    /** Of the pane's element. */
    paneId: string | undefined
    toggleChanges: (worktreeId: string) => void
    toggleLink: (linkId: string) => void
  }
  children: ReactNode
}

export function PreviewPaneHost({ pane, children, ...passed }: PreviewPaneHostProps) {
  const { paneId, target, toggleChanges, toggleLink } = pane
  const { taskId, revealTerminal, openDraft, sessionLaunchKeys } = passed
  const { update, dialog } = useWorktreeUpdate()
  const host = useMemo<PreviewHost>(() => {
    const changesOpen = ({ worktreeId }: WorktreeResource) =>
      target?.kind === 'changes' && target.worktreeId === worktreeId
    return {
      taskId,
      revealTerminal,
      openDraft,
      sessionLaunchKeys,
      changesOpen,
      openChanges(worktree) {
        const shown = paneId !== undefined && changesOpen(worktree) ? document.getElementById(paneId) : null
        if (shown) shown.focus()
        else toggleChanges(worktree.worktreeId)
      },
      openPullRequest({ id }) {
        if (target?.kind !== 'link' || target.linkKey !== id) toggleLink(id)
      },
      openUpdate: update,
    }
  }, [taskId, revealTerminal, openDraft, sessionLaunchKeys, target, paneId, toggleChanges, toggleLink, update])
  return (
    <PreviewHostContext value={host}>
      {children}
      {dialog}
    </PreviewHostContext>
  )
}
