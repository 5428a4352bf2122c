import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { LaunchFailure, WorktreePathMissingError } from '#backend/agents/launch/launch-errors.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { OrbiterHostError } from '#backend/terminals/orbiter-host/errors.ts'
import { readSessionError } from '#backend/storage/tables/session-facts.ts'
import type { ManagerContext } from '../manager-context.ts'
import { SessionClosedError } from '../session-errors.ts'

interface Place {
  worktreePath: string
  worktreeId: string
  repoId: string
}

/** An agent whose folder is gone fails in many ways, none of which says so. Known refusals speak for themselves. */
export function normalizeLaunchFailure(error: unknown, { worktreePath, worktreeId, repoId }: Place): unknown {
  const isRefusal =
    error instanceof LaunchFailure ||
    error instanceof SessionClosedError ||
    (error instanceof OrbiterHostError && error.code === 'orbiter-identity-unknown')
  if (isRefusal || isFolder(worktreePath)) return error
  return new WorktreePathMissingError(worktreePath, worktreeId, repoId)
}

/** Keeps why a session could not be launched, for as long as nothing else happens to it. */
export function rememberLaunchFailure(
  { db, live, memory }: ManagerContext,
  id: string,
  error: unknown,
  { wasUnseen }: { wasUnseen: boolean },
): void {
  const wire = toLaunchErrorWire(error)
  const isPlaceMissing = wire.code === 'worktree_missing'
  const before = memory.spawnErrors.get(id) ?? db.getSessionMetadata(id)?.lastTerminalError
  if (isPlaceMissing && before && before.code !== 'worktree_missing') memory.setAsideErrors.set(id, before)
  if (isPlaceMissing && !wasUnseen) memory.unseenByMissingWorktree.add(id)
  memory.spawnErrors.set(id, wire)
  // A sign-in clears what is remembered, not what is stored.
  if (wire.code !== 'auth_failed') db.setSessionTerminalError(id, readSessionError(wire) ?? null)
  const chat = live.acp.get(id)
  if (!chat) return
  chat.lastError = wire
  // Only a session without an object notices by itself that its worktree is back. One that let go of its agent has
  // nothing more to tell than its row.
  if (isPlaceMissing || chat.isLetGo) live.acp.delete(id)
}

/** The session runs, so nothing is wrong with it any more. */
export function forgetLaunchFailure({ db, memory }: ManagerContext, id: string): void {
  memory.spawnErrors.delete(id)
  memory.setAsideErrors.delete(id)
  memory.unseenByMissingWorktree.delete(id)
  db.updateSessionMetadata(id, { lastTerminalError: null, sleptAt: null, stoppedAt: null })
}
