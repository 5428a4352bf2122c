import { broadcastSession } from './broadcast-state.ts'
import type { RecordsRoom } from './records-room.ts'

/** Removes an offer that the person has taken or declined. A later one stays. */
export function settleUiOffer(room: RecordsRoom, id: string, offerId: string): void {
  const { uiOffers } = room.memory
  if (uiOffers.get(id)?.offerId !== offerId) return
  uiOffers.delete(id)
  broadcastSession(room, id)
}
