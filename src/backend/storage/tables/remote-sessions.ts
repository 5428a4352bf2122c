import { randomBytes } from 'node:crypto'
import type { TableContext } from '../table-context.ts'
import { createRecordTable, flag, nullable, text } from './record-table.ts'

/** A browser or a device that was let in from outside. The row decides what its token may do. */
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
  /** Present for the one that desktops on other machines share: it is no device of its own. */
  forDesktops?: boolean
}

export interface RemoteSessionStore {
  insertRemoteSession(session: RemoteSession): void
  getRemoteSession(sessionId: string): RemoteSession | undefined
  /** Latest first, revoked and expired ones too. */
  listRemoteSessions(): RemoteSession[]
  recordRemoteSessionConnection(sessionId: string, at: string, expiresAt: string): void
  /** False when there is none that is still valid. */
  revokeRemoteSession(sessionId: string, at: string): boolean
  /** Lets the sessions of desktops end at this time, unless they end before. */
  limitDesktopRemoteSessions(expiresAt: string): void
  /** Answers how many paired devices were shut out. */
  revokeClientRemoteSessions(at: string): number
  /**
   * Signs the tokens of this database's sessions; made at first use. It has a table of its own, because settings are
   * read by pages, events and tools.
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
