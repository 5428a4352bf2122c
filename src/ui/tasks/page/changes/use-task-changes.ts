/*
 * Keeps in React state which changes of a task are asked for, and gives the page the means to set
 * and clear that request. Requests come through `open`, through `openForWorktree`, which picks the
 * starting scope from the cached git status, or through `useOpenChangesHere`. What is meant for
 * the panel bypasses this state and goes to `showWorktree`.
 */
import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { StatusAnswer } from '#common/git/status.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { useOpenChangesHere } from '#ui/work/git/open-changes-here.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { changesViews } from '#ui/changes/changes-views.ts'
import { showCommitForm } from '#ui/changes/panel/commit/commit-drafts.ts'

export interface ChangesRequest {
  taskId: string
  /** Where the view begins. */
  origin: DiffViewState
  onClosed?: () => void
}

interface TaskChanges {
  request: ChangesRequest | null
  close: () => void
  open: (origin: DiffViewState, onClosed?: () => void) => void
  openForWorktree: (worktree: WorktreeResource) => void
}

/** The branch's commits where the working tree is known to be clean. Nothing is read for it. */
function scopeOfWorktree(queryClient: QueryClient, path: string | null): DiffScope {
  // A path with no answer in the cache gives undefined, as does a null path, and the scope is then
  // `working`.
  const status = path === null ? undefined : queryClient.getQueryData<StatusAnswer>(queryKeys.gitStatus(path))
  const { staged = [], unstaged = [], untracked = [], conflicted = [] } = status ?? {}
  // One untracked file alone is enough for `working`. The check of `status` comes first because
  // the empty defaults above would otherwise make an unread status pass for a clean tree.
  const isClean = status && [staged, unstaged, untracked, conflicted].every((files) => files.length === 0)
  return { kind: isClean ? 'all' : 'working' }
}

/** Which changes of the task are shown. `showWorktree` opens the pane in which a worktree's changes are committed. */
export function useTaskChanges(taskId: string, showWorktree: (worktreeResourceId: string) => void): TaskChanges {
  const queryClient = useQueryClient()
  const [request, setRequest] = useState<ChangesRequest | null>(null)
  const { ChangesPanel, TaskChanges } = changesViews

  // Each of the two ways is offered only if its view is present in `changesViews`.
  useOpenChangesHere({
    onOverlay: TaskChanges && setRequest,
    panel: ChangesPanel && {
      taskId,
      show({ worktreeResourceId, commitMode }) {
        if (commitMode) showCommitForm(worktreeResourceId)
        showWorktree(worktreeResourceId)
      },
    },
  })
  // Leaves the key `onClosed` out when there is no callback, rather than storing undefined. A
  // later call replaces the request as a whole.
  const open = (origin: DiffViewState, onClosed?: () => void) =>
    setRequest({ taskId, origin, ...(onClosed && { onClosed }) })
  return {
    request,
    close: () => setRequest(null),
    open,
    // The scope is settled at the moment of the call and doesn't follow the git status afterwards.
    openForWorktree: ({ id, path }) =>
      open({ worktreeResourceId: id, scope: scopeOfWorktree(queryClient, path), selection: [] }),
  }
}
