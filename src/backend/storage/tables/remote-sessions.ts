import { randomBytes } from 'node:crypto'
import type { TableContext } from '../table-context.ts'
import { createRecordTable, flag, nullable, text } from './record-table.ts'

/** A browser or device that was let in from outside. Its row decides what its token may do. */
export interface RemoteSession {
  sessionId: string
  /** `client` for a paired device. */
  role: string
  userId: string | null
  label: string | null
  userAgent: string | null
  ipAddress: string | null
  issuedAt: string
  expiresAt: string
  lastConnectedAt: string | null
  revokedAt: string | null
  /** Present for the session that desktops on other machines share, which is no device of its own. */
  forDesktops?: boolean
}

export interface RemoteSessionStore {
  insertRemoteSession(session: RemoteSession): void
  getRemoteSession(sessionId: string): RemoteSession | undefined
  /** All sessions, the latest first, with revoked and expired ones. */
  listRemoteSessions(): RemoteSession[]
  recordRemoteSessionConnection(sessionId: string, at: string, expiresAt: string): void
  /** Revokes a session. False when it doesn't exist or isn't valid any more. */
  revokeRemoteSession(sessionId: string, at: string): boolean
  /** Ends the sessions of desktops at this time, unless they end earlier. */
  limitDesktopRemoteSessions(expiresAt: string): void
  /** Revokes the sessions of all paired devices, and answers how many those were. */
  revokeClientRemoteSessions(at: string): number
  /**
   * The key that signs the tokens of this database's sessions, which is made at first use. It has a table of its own,
   * because settings are read by pages, events and tools.
   */
  getRemoteSessionKey(): Uint8Array
}

export function createRemoteSessionStore(context: TableContext): RemoteSessionStore {
  const { db } = context
  const sessions = createRecordTable<RemoteSession>(
    context,
    'remote_sessions',
    {
      sessionId: text,
      role: text,
      userId: nullable(text),
      label: nullable(text),
      userAgent: nullable(text),
      ipAddress: nullable(text),
      issuedAt: text,
      expiresAt: text,
      lastConnectedAt: nullable(text),
      revokedAt: nullable(text),
      forDesktops: flag,
    },
    ['sessionId'],
  )
  const selectOne = sessions.select('WHERE session_id = ?')
  const selectAll = sessions.select('ORDER BY issued_at DESC, rowid DESC')
  const revokeClients = db.prepare(
    `UPDATE remote_sessions SET revoked_at = ? WHERE role = 'client' AND revoked_at IS NULL`,
  )
  const limitDesktops = db.prepare(
    'UPDATE remote_sessions SET expires_at = ?1 WHERE for_desktops AND revoked_at IS NULL AND expires_at > ?1',
  )
  const insertKey = db.prepare('INSERT OR IGNORE INTO remote_session_key (id, signing_key) VALUES (1, ?)')
  const selectKey = db.prepare<{ signing_key: Uint8Array }>('SELECT signing_key FROM remote_session_key')

  return {
    insertRemoteSession(session) {
      // Nobody may take over a session that was issued to somebody else.
      if (!sessions.insert(session)) throw new Error(`The remote session ${session.sessionId} exists already`)
    },
    getRemoteSession: (sessionId) => selectOne.get(sessionId),
    listRemoteSessions: () => selectAll.all(),
    recordRemoteSessionConnection: (sessionId, lastConnectedAt, expiresAt) =>
      void sessions.update({ sessionId }, { lastConnectedAt, expiresAt }),
    revokeRemoteSession: (sessionId, revokedAt) => sessions.update({ sessionId, revokedAt: null }, { revokedAt }),
    limitDesktopRemoteSessions: (expiresAt) => void limitDesktops.run(expiresAt),
    revokeClientRemoteSessions: (at) => revokeClients.run(at).changes,
    getRemoteSessionKey() {
      const stored = selectKey.get()
      if (stored) return stored.signing_key
      insertKey.run(randomBytes(32))
      return selectKey.get()!.signing_key
    },
  }
}
