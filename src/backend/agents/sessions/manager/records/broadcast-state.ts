import type { RecordsRoom } from './records-room.ts'
import { findSessionRecord } from './session-records.ts'

/** Announces the session as it is now, live or stored. One that no list shows is not announced. */
export function broadcastSession(room: RecordsRoom, id: string): void {
  const record = findSessionRecord(room, id)
  if (record) room.events.emit('state-changed', record)
}
