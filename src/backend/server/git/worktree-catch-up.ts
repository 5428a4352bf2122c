/*
 * Starts the catch-up of a session's worktree and returns its outcome together with a way to
 * abandon it. The git service receives `mayMove` as the condition for moving the worktree.
 */
import { isBusy } from '#common/session/state.ts'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { CatchUpWorktree } from '#backend/agents/sessions/manager/ports/session-places.ts'
import { isAtOrBelow } from '#backend/git/paths.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'

/** Updates a session's worktree from its upstream when the agent starts, but never while an agent works there. */
export const createSessionCatchUp =
  (git: GitService, listSessions: () => readonly SessionRecord[]): CatchUpWorktree =>
  ({ worktreeId, worktreePath, fetchIntent }) => {
    // Without a worktree, or with an id that stands for a folder, there is nothing to update.
    if (!worktreeId || folderIdOfWorktreeId(worktreeId) !== undefined) return undefined
    let abandoned = false
    const isAtWork = ({ state, worktreePath: path }: SessionRecord) => isBusy(state) && isAtOrBelow(path, worktreePath)
    // Reads the sessions anew at each call, so an agent that became busy meanwhile counts.
    const mayMove = () => !abandoned && !listSessions().some(isAtWork)
    return {
      outcome: git
        .catchUpWorktree(worktreePath, fetchIntent === 'user' ? 'user' : 'unattended', mayMove)
        .then((moved) => ({ moved })),
      abandon: () => void (abandoned = true),
    }
  }
