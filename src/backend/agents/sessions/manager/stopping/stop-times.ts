import type { ManagerContext } from '../manager-context.ts'

/** Remembers when a session was stopped, or put to sleep. */
export function noteStopTime({ db, memory }: ManagerContext, id: string, deliberate: boolean): void {
  const now = new Date().toISOString()
  if (deliberate) db.setSessionStoppedAt(id, now)
  // Somebody who really wants to end the session may have joined the stop meanwhile.
  else if (memory.sleepingStops.has(id) && db.getSessionMetadata(id)?.archived === false) db.setSessionSleptAt(id, now)
}
