import { createContext, use, useMemo, useState, type ReactNode } from 'react'
import type { LinkResource, WorktreeResource } from '#common/tasks/task-resources.ts'
import { changesViews } from '#ui/changes/changes-views.ts'
import type { UpdateOperation } from '#ui/tasks/resources/changes-views.ts'
import type { PreviewTarget } from './preview-panes.ts'

export interface UpdateRequest {
  worktreeId: string
  operation: UpdateOperation
}

/** Answers whether it takes the request. */
type UpdateClaim = (request: UpdateRequest) => boolean

/** What rows inside a pane can open there. */
export interface PreviewHost {
  taskId: string
  changesOpen: (worktree: WorktreeResource) => boolean
  openChanges: (worktree: WorktreeResource) => void
  openPullRequest: (link: LinkResource) => void
  /** Absent while nothing can bring a worktree up to date. */
  openUpdate: ((worktree: WorktreeResource, operation: UpdateOperation) => void) | undefined
  /** A view that updates worktrees itself claims the requests for them, and answers its release. */
  claimUpdates: (claim: UpdateClaim) => () => void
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
  const { UpdateDialog } = changesViews
  const [claims] = useState(() => new Set<UpdateClaim>())
  const [updating, update] = useState<{ path: string; operation: UpdateOperation } | null>(null)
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
      openUpdate:
        UpdateDialog &&
        (({ worktreeId, path }, operation) => {
          const isTaken = [...claims].some((claim) => claim({ worktreeId, operation }))
          if (!isTaken && path !== null) update({ path, operation })
        }),
      claimUpdates(claim) {
        claims.add(claim)
        return () => void claims.delete(claim)
      },
    }
  }, [
    taskId,
    revealTerminal,
    openDraft,
    sessionLaunchKeys,
    target,
    paneId,
    toggleChanges,
    toggleLink,
    UpdateDialog,
    claims,
  ])
  return (
    <PreviewHostContext value={host}>
      {children}
      {updating && UpdateDialog && (
        <UpdateDialog worktreePath={updating.path} operation={updating.operation} onClose={() => update(null)} />
      )}
    </PreviewHostContext>
  )
}
