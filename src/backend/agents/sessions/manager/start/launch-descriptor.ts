import { requireAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { SessionLaunchDescriptor, SourceSession } from '#backend/agents/sessions/chat/session-launch.ts'
import { pendingSourceSession } from '#backend/agents/sessions/context/pending-source-session.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerGround } from '../manager-ground.ts'

/** The place of a launch, as a start request and a stored row both give it. */
export interface LaunchPlace {
  adapterId: string
  accountId?: string | null
  taskId?: string | null
  scope?: 'panel'
  repoId?: string
  worktreeId?: string
  worktreePath?: string
}

/** The descriptor of a session that was started before. */
export function buildStoredDescriptor(
  room: Pick<ManagerGround, 'db' | 'launching' | 'places'>,
  row: SessionMetadata,
): SessionLaunchDescriptor {
  const source = pendingSourceSession(room.db, row.id)
  return buildLaunchDescriptor(room, row, source ? [source] : [])
}

/** Makes the descriptor of a launch. Fails for an agent that isn't known. */
export function buildLaunchDescriptor(
  { launching, places }: Pick<ManagerGround, 'launching' | 'places'>,
  place: LaunchPlace,
  sourceSessions: readonly SourceSession[],
): SessionLaunchDescriptor {
  const { adapterId, accountId = null, taskId, scope, repoId = '', worktreePath = '' } = place
  const adapter = requireAdapter(launching.getAdapterMap(), adapterId)
  const worktreeId = places.normalizeWorktreeId(repoId, place.worktreeId ?? '', worktreePath)
  return {
    adapterId,
    adapterName: adapter.name,
    worktreePath,
    repoId,
    repoRootPath: places.repositoryRootPath(repoId) ?? worktreePath,
    worktreeId,
    orvaneTrusted: places.isTrusted(repoId, worktreeId),
    ...(taskId && { taskId }),
    ...(scope && { scope }),
    accountId,
    additionalDirectories: taskId ? places.additionalDirectories(taskId, worktreePath) : scope ? [worktreePath] : [],
    adapterConfig: adapter,
    ...(sourceSessions.length > 0 && { sourceSessions }),
  }
}
