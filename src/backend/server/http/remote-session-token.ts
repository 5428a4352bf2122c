import { createHmac, randomUUID, timingSafeEqual } from 'node:crypto'
import { isRecord, parseJson } from '#common/json/read.ts'
import type { ConnectionRole } from '#common/server/access.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { explainUnsaved } from '#backend/storage/storage-failures.ts'
import type { RemoteSession } from '#backend/storage/tables/remote-sessions.ts'

const defaultTtlMs = 90 * 24 * 60 * 60_000
/** How often a session's last use is stored at most, although every request checks its token. */
const connectionRecordedEveryMs = 60_000

export interface RemoteSessionRequest {
  role: ConnectionRole
  /** How long the session may stay unused. */
  ttlMs?: number
  userId?: string | null
  /** A name by which the person recognises the device. */
  label?: string | null
  userAgent?: string | null
  ipAddress?: string | null
  forDesktops?: boolean
}

export interface IssuedRemoteSession {
  token: string
  sessionId: string
  role: string
  expiresAt: string
}

export interface VerifiedRemoteSession {
  sessionId: string
  role: string
  userId: string | null
  label: string | null
  expiresAt: string
}

/**
 * Makes the token of a new session for a browser or a device. The stored row decides what the token may do, and for how
 * long.
 */
export function issueRemoteSessionToken(
  db: AppDatabase,
  request: RemoteSessionRequest,
  now = Date.now(),
): IssuedRemoteSession {
  const {
    role,
    ttlMs = defaultTtlMs,
    userId = null,
    label = null,
    userAgent = null,
    ipAddress = null,
    forDesktops,
  } = request
  const sid = randomUUID()
  const exp = now + ttlMs
  const payload = Buffer.from(JSON.stringify({ v: 1, sid, role, iat: now, exp })).toString('base64url')
  const expiresAt = new Date(exp).toISOString()
  db.insertRemoteSession({
    sessionId: sid,
    role,
    userId,
    label,
    userAgent,
    ipAddress,
    issuedAt: new Date(now).toISOString(),
    expiresAt,
    lastConnectedAt: null,
    revokedAt: null,
    ...(forDesktops && { forDesktops }),
  })
  return { token: `${payload}.${sign(db, payload).toString('base64url')}`, sessionId: sid, role, expiresAt }
}

/** Checks a token. Null when it is malformed, was not issued here, or its session was revoked or has expired. */
export function verifyRemoteSessionToken(
  db: AppDatabase,
  token: string,
  now = Date.now(),
): VerifiedRemoteSession | null {
  const separator = token.indexOf('.')
  const [payload, signature] = [token.slice(0, Math.max(separator, 0)), token.slice(separator + 1)]
  if (!payload || !signature) return null
  const [given, expected] = [Buffer.from(signature, 'base64url'), sign(db, payload)]
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null

  const content = parseJson(Buffer.from(payload, 'base64url').toString())
  if (!isRecord(content) || content.v !== 1 || typeof content.sid !== 'string') return null
  const session = findValidRemoteSession(db, content.sid, now)
  if (!session) return null
  const { sessionId, role, userId, label } = session
  const expiresAt = noteRemoteSessionUse(db, session, { ttlMs: Number(content.exp) - Number(content.iat), now })
  return { sessionId, role, userId, label, expiresAt }
}

/** Notes that a session was used, which extends it. The buttons of notices count, too. Answers when it ends. */
export function noteRemoteSessionUse(
  db: AppDatabase,
  session: RemoteSession,
  { ttlMs = ttlOf(session), now = Date.now() } = {},
): string {
  const { sessionId, lastConnectedAt } = session
  const expiresAt = renewExpiry(session, ttlMs, now)
  if (!lastConnectedAt || now - Date.parse(lastConnectedAt) >= connectionRecordedEveryMs) {
    try {
      db.recordRemoteSessionConnection(sessionId, new Date(now).toISOString(), expiresAt)
    } catch (err) {
      // The next request tries it again; while nothing can be saved, people must still get in, and read.
      if (!explainUnsaved(err)) throw err
    }
  }
  return expiresAt
}

/** The term of a session, from its row alone. For one that was extended, this may be longer than a single term. */
const ttlOf = ({ issuedAt, expiresAt }: RemoteSession) =>
  Math.min(defaultTtlMs, Date.parse(expiresAt) - Date.parse(issuedAt))

/**
 * The new end of a session. A browser in use stays signed in. That of a desktop isn't extended, because it must end
 * soon after its server has made the next token.
 */
function renewExpiry({ expiresAt, forDesktops }: RemoteSession, ttlMs: number, now: number): string {
  const isDue = !forDesktops && Date.parse(expiresAt) - now < ttlMs / 2
  return isDue ? new Date(now + ttlMs).toISOString() : expiresAt
}

export function findValidRemoteSession(db: AppDatabase, sessionId: string, now = Date.now()) {
  const session = db.getRemoteSession(sessionId)
  return session && !session.revokedAt && Date.parse(session.expiresAt) > now ? session : undefined
}

const sign = (db: AppDatabase, payload: string) =>
  createHmac('sha256', db.getRemoteSessionKey()).update(payload).digest()
