import { broadcastSession } from './broadcast-state.ts'
import type { RecordsRoom } from './records-room.ts'

/** The person has taken or declined what a session offered them. A later offer stays. */
export function settleUiOffer(room: RecordsRoom, id: string, offerId: string): void {
  const { uiOffers } = room.memory
  if (uiOffers.get(id)?.offerId !== offerId) return
  uiOffers.delete(id)
  broadcastSession(room, id)
}
