import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'

/** Whether the next start is the first one in a new way, as a chat or as the agent's own program. */
export function isSwitchingStrategy(
  { launching }: Pick<ReconnectingRoom, 'launching'>,
  { adapterId, strategy, strategySwitchFrom }: SessionMetadata,
): boolean {
  const adapter = launching.getAdapterMap().get(adapterId)
  return (
    adapter !== undefined &&
    strategySwitchFrom !== undefined &&
    effectiveStrategy(adapter, strategy) !== strategySwitchFrom
  )
}

/** Has the session resume as it did before, because the new way did not work. */
export function putStrategyBack({ db }: ReconnectingRoom, { id, strategySwitchFrom }: SessionMetadata): void {
  if (db.getSessionMetadata(id)) {
    db.updateSessionMetadata(id, { strategy: strategySwitchFrom, strategySwitchFrom: null })
  }
}
