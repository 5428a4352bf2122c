import { z } from 'zod'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TunnelRegistration } from './tunnel-api.ts'
import { TunnelFatalError } from './tunnel-errors.ts'
import type { TunnelIdentity } from './tunnel-identity.ts'

/** This machine's registration at the relay, with the identity that made it. */
export interface TunnelSession extends TunnelIdentity {
  sessionId: string
  sshHost: string
  sshPort: number
  /** The public address. */
  base: string
  shareUrl?: string
  keyFingerprint: string
}

export interface RegistrationChecks {
  /** The address of the website that pairs devices. */
  consoleUrl: string
  logger: ScopedLogger
}

/** Checks a registration. Everything from it passes here before it reaches `ssh` or a page. */
export function acceptRegistration(
  { id, url, sshHost, sshPort, shareUrl }: TunnelRegistration,
  { consoleUrl, logger }: RegistrationChecks,
): Omit<TunnelSession, keyof TunnelIdentity | 'keyFingerprint'> {
  if (!/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(id)) {
    throw new TunnelFatalError('identity returned a malformed session id')
  }
  const address = URL.parse(`https://${url.replace(/^https?:\/\//i, '')}`)
  const isExpected =
    address?.hostname.startsWith(`${id.toLowerCase()}.`) &&
    address.hostname.endsWith(`.${sshHost.toLowerCase()}`) &&
    address.username === '' &&
    address.password === '' &&
    address.pathname === '/'
  if (!address || !isExpected) throw new TunnelFatalError('identity returned an unexpected tunnel URL')

  const session = { sessionId: id, sshHost, sshPort, base: address.origin }
  if (shareUrl === undefined) return session
  const [received, expected] = [URL.parse(shareUrl)?.origin, URL.parse(consoleUrl)?.origin]
  if (received !== undefined && received !== 'null' && received === expected) return { ...session, shareUrl }
  logger.warn('tunnel: ignoring share link outside the console origin', { received, expected })
  return session
}

/** Stores the session over restarts, so that paired devices keep their address. No token is stored. */
export interface HeldSessionStore {
  /** The stored session, if it belongs to this user and this key. */
  find(identity: TunnelIdentity, keyFingerprint: string): TunnelSession | undefined
  save(session: TunnelSession | undefined): void
}

const heldSessionKey = 'remoteAccess.heldSession'
const storedSession = z.object({
  id: z.string(),
  url: z.string(),
  sshHost: z.string(),
  sshPort: z.int(),
  shareUrl: z.string().optional(),
  userId: z.string(),
  keyFingerprint: z.string(),
})

export function createHeldSessionStore(
  db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting' | 'deleteSetting'>,
  checks: RegistrationChecks,
): HeldSessionStore {
  return {
    find(identity, keyFingerprint) {
      const { data: stored } = storedSession.safeParse(db.getSettingParsed(heldSessionKey))
      if (stored?.userId !== identity.userId || stored.keyFingerprint !== keyFingerprint) return undefined
      return { ...acceptRegistration(stored, checks), ...identity, keyFingerprint }
    },
    save(session) {
      if (!session) return void db.deleteSetting(heldSessionKey)
      const { sessionId: id, base: url, sshHost, sshPort, shareUrl, userId, keyFingerprint } = session
      db.setSetting(heldSessionKey, JSON.stringify({ id, url, sshHost, sshPort, shareUrl, userId, keyFingerprint }))
    },
  }
}
