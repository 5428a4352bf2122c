/*
 * Gives a chat session a trimmed name, first in its row, then on the running chat if there is one,
 * and then broadcasts the session. All refusals come before the first write, so a rejected call
 * changes nothing.
 */
import { invalidRequest } from '#common/server/coded-error.ts'
import { ExternalSessionError, SessionNotFoundError } from '../session-errors.ts'
import type { NamingRoom } from './naming-room.ts'

export async function renameSession({ db, live, records }: NamingRoom, id: string, name: string): Promise<void> {
  const customLabel = name.trim()
  if (customLabel === '') {
    throw invalidRequest('The session name cannot be empty.')
  }
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  if (row.platformSessionId) {
    throw new ExternalSessionError('Rename the externally managed agent from its own terminal.')
  }
  if (row.strategy === 'terminal') throw new ExternalSessionError('A terminal session is renamed from its own tab.')
  db.setSessionCustomLabel(id, customLabel)
  const chat = live.acp.get(id)
  // The running chat holds a copy of the name, which would otherwise stay the old one.
  if (chat) chat.customLabel = customLabel
  records.broadcastSession(id)
}
