import type { AppDatabase } from '#backend/storage/app-database.ts'
import { TunnelNoCredentialError } from './tunnel-errors.ts'

export interface TunnelIdentity {
  token: string
  userId: string
  orgId: string | null
}

/** Who is signed in right now. */
export interface TunnelAccount {
  getAccessToken(): string | undefined
  getUserId(): Promise<string | null>
  getOrgId(): Promise<string | null>
  /** Asks the account service whether it really refuses this token. */
  confirmRejected(token: string): Promise<boolean>
}

export type CaptureResult = 'captured' | 'no-sign-in' | 'unresolved' | 'other-account'

/**
 * The account for which the tunnel runs. It stays after the sign-in from which it was taken, but is never replaced by
 * another account.
 */
export interface TunnelIdentities {
  readonly captured: TunnelIdentity | undefined
  /** The user to whom remote access belongs, also after a restart. */
  readonly boundUserId: string | undefined
  readUserId(): Promise<string | null>
  capture(options: { maySwitch: boolean }): Promise<CaptureResult>
  /** The identity for an attempt. */
  resolve(): Promise<TunnelIdentity>
  forget(): void
}

interface TunnelIdentityOptions {
  db: Pick<AppDatabase, 'getSetting' | 'setSetting' | 'deleteSetting'>
  account: TunnelAccount
  isOn: () => boolean
  turnOff: (reason: string) => Promise<unknown>
}

const boundAccountKey = 'remoteAccess.boundAccount'
const otherAccount = 'a different Quillmere account is signed in'

export function createTunnelIdentities({ db, account, isOn, turnOff }: TunnelIdentityOptions): TunnelIdentities {
  let captured: TunnelIdentity | undefined
  const readUserId = () => account.getUserId().catch(() => null)

  async function capture({ maySwitch }: { maySwitch: boolean }): Promise<CaptureResult> {
    const token = account.getAccessToken()
    if (!token) return 'no-sign-in'
    const userId = await readUserId()
    if (!userId) return 'unresolved'
    const orgId = await account.getOrgId().catch(() => (captured?.userId === userId ? captured.orgId : null))
    if (!isOn() || account.getAccessToken() !== token) return 'unresolved'
    const bound = db.getSetting(boundAccountKey)
    if (bound !== undefined && bound !== userId && !maySwitch) return 'other-account'
    if (bound !== userId) db.setSetting(boundAccountKey, userId)
    captured = { token, userId, orgId }
    return 'captured'
  }

  return {
    get captured() {
      return captured
    },
    get boundUserId() {
      return db.getSetting(boundAccountKey) ?? captured?.userId
    },
    readUserId,
    capture,
    async resolve() {
      const live = account.getAccessToken()
      if (captured && (!live || live === captured.token)) return captured
      const result = await capture({ maySwitch: false })
      if (result === 'no-sign-in') throw new TunnelNoCredentialError()
      if (result === 'other-account') {
        await turnOff(otherAccount)
        throw new Error(otherAccount)
      }
      if (!captured) throw new Error('could not resolve the signed-in Quillmere account')
      return captured
    },
    forget() {
      captured = undefined
      db.deleteSetting(boundAccountKey)
    },
  }
}
