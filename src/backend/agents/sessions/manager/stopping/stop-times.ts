import type { StoppingRoom } from './stopping-room.ts'

/** Remembers when a session was stopped, or put to sleep. */
export function noteStopTime({ db, operations }: StoppingRoom, id: string, deliberate: boolean): void {
  const now = new Date().toISOString()
  if (deliberate) db.setSessionStoppedAt(id, now)
  // Somebody who really wants to end the session may have joined the stop meanwhile.
  else if (operations.has(id, 'sleep') && db.getSessionMetadata(id)?.archived === false) db.setSessionSleptAt(id, now)
}
