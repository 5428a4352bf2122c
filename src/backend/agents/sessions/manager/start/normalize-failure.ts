import { LaunchFailure, WorktreePathMissingError } from '#backend/agents/launch/launch-errors.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { OrbiterHostError } from '#backend/terminals/orbiter-host/errors.ts'
import { SessionClosedError } from '../session-errors.ts'

interface Place {
  worktreePath: string
  worktreeId: string
  repoId: string
}

/**
 * Explains a failure by a missing folder, if it is missing: an agent then fails in many ways, none of which says so.
 * Known refusals speak for themselves.
 */
export function normalizeLaunchFailure(error: unknown, { worktreePath, worktreeId, repoId }: Place): unknown {
  const isRefusal =
    error instanceof LaunchFailure ||
    error instanceof SessionClosedError ||
    (error instanceof OrbiterHostError && error.code === 'orbiter-identity-unknown')
  if (isRefusal || isFolder(worktreePath)) return error
  return new WorktreePathMissingError(worktreePath, worktreeId, repoId)
}
