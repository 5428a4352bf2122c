/*
 * Gathers the actions for one worktree, the session counts that its menu needs, and the dialogs
 * that the actions open. Deleting and pushing only change state here, so nothing appears unless
 * the caller also renders `dialog`. Continuing and aborting go to the git operations of the
 * worktree's path.
 */
import { useReducer, useState, type ReactNode } from 'react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { useOperationActions } from '#ui/work/git/use-operation-actions.tsx'
import { useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import type { WorktreeActions, WorktreeMenuContext } from '#ui/work/menus/sections/worktree-sections.ts'
import { AutoPushOnMount } from '#ui/tasks/panes/worktrees/push-dialogs.tsx'
import { DeleteWorktreeDialog } from './delete-worktree-dialog.tsx'
import { useWorktreeRecreation } from './recreation.ts'
import { useRootedSessions } from './rooted-sessions.ts'

interface UsedWorktreeActions {
  actions: Omit<WorktreeActions, 'onDetach' | 'onUpdate'>
  rooted: Pick<WorktreeMenuContext, 'rootedSessionCount' | 'rootedSessionOwnCount'>
  dialog: ReactNode
}

/** What can be done with a worktree of a task, wherever that is named. */
export function useWorktreeActions(taskId: string, worktree: WorktreeResource | undefined): UsedWorktreeActions {
  const { editor: opensOutside } = useShellCapabilities()
  const recreation = useWorktreeRecreation()
  // How often the person has asked for a push.
  const [pushes, countPush] = useReducer((count: number) => count + 1, 0)
  // Hooks must run in the same order on every render, so this one and `useOperationActions` get a
  // placeholder while there is no worktree or path.
  const rooted = useRootedSessions(worktree?.worktreeId ?? '', taskId)
  // Keeps the worktree that `onDelete` was called with, so the dialog stays with that one even
  // when the `worktree` argument changes.
  const [deleted, setDeleted] = useState<WorktreeResource | null>(null)
  const path = worktree?.path ?? null
  const operations = useOperationActions(path ?? '')
  // Without a path, the spread adds none of the three actions that need one. The push count
  // doubles as a key: going from 1 to 2 mounts `AutoPushOnMount` afresh, where an unchanged key
  // would leave the old one standing.
  return {
    rooted: { rootedSessionCount: rooted.count, rootedSessionOwnCount: rooted.ownCount },
    actions: {
      canRecreate: recreation.canRecreate,
      onRecreate: recreation.recreate,
      onDelete: setDeleted,
      opensOutside,
      ...(path !== null && {
        onContinueOperation: operations.onContinue,
        // The operations are already bound to `path`, so the worktree argument is dropped.
        onAbortOperation: (_worktree, restoreFocus) => operations.onAbort(restoreFocus),
        onPush: countPush,
      }),
    },
    dialog: (
      <>
        {operations.dialog}
        {pushes > 0 && path !== null && <AutoPushOnMount key={pushes} path={path} />}
        {deleted && <DeleteWorktreeDialog taskId={taskId} worktree={deleted} onClose={() => setDeleted(null)} />}
      </>
    ),
  }
}
