import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import { isInTrustedPlace } from '#backend/agents/sessions/chat/places/trusted-place.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerGround } from '../manager-ground.ts'
import { blockingError } from './stored-error.ts'
import { isUnconfirmedImport } from './stored-record.ts'

/** Whether the agent of a stored session is its own program in a terminal. */
export function runsInTerminal(
  { launching }: Pick<ManagerGround, 'launching'>,
  { adapterId, strategy }: Pick<SessionMetadata, 'adapterId' | 'strategy'>,
): boolean {
  const adapter = launching.getAdapterMap().get(adapterId)
  return (adapter ? effectiveStrategy(adapter, strategy) : strategy) === 'terminal'
}

/** Whether the agent of a stored session could be started again. */
export function isResumable(
  { launching, operations }: Pick<ManagerGround, 'launching' | 'operations'>,
  row: SessionMetadata,
): boolean {
  const adapterMap = launching.getAdapterMap()
  const isKept = !row.archived && !operations.isDeleted(row.id) && adapterMap.has(row.adapterId)
  return isKept && !blockingError(adapterMap, row) && !isUnconfirmedImport(row)
}

/**
 * Whether a stored session could be started again without a person. Nobody sees what goes on in an archived task, so
 * none there may.
 */
export const mayStartByItself = (
  room: Pick<ManagerGround, 'db' | 'launching' | 'operations' | 'placeTrust'>,
  row: SessionMetadata,
): boolean =>
  isResumable(room, row) &&
  isInTrustedPlace(room, row) &&
  (!row.taskId || room.db.getTaskRow(row.taskId)?.status !== 'archived')
