import type { ManagerContext } from '../manager-context.ts'
import { findSessionRecord } from '../records/session-records.ts'

/** Announces the session as it is now, live or stored. One that no list shows is not announced. */
export function broadcastSession(context: ManagerContext, id: string): void {
  const record = findSessionRecord(context, id)
  if (record) context.events.emit('state-changed', record)
}
