import { createPrivateKey, createPublicKey, generateKeyPairSync, sign } from 'node:crypto'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Proves to push services that a message comes from the server at which the browser has subscribed (RFC 8292). */
export interface VapidSigner {
  publicKeyBase64Url: string
  /** Makes the `Authorization` header. `contact` is an address at which the push service can learn who is sending. */
  authorizationFor(endpoint: string, contact: string): string
}

/** How long a signature is valid. Push services accept a day at most. */
const validForSeconds = 12 * 60 * 60

/** Loads the key, which is created at first use. */
export function loadVapidSigner(db: Pick<AppDatabase, 'getPushKey' | 'setPushKey'>): VapidSigner {
  let stored = db.getPushKey('vapid')
  if (!stored) {
    stored = generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({ format: 'der', type: 'pkcs8' })
    db.setPushKey('vapid', stored)
  }
  const key = createPrivateKey({ key: Buffer.from(stored), format: 'der', type: 'pkcs8' })
  const point = createPublicKey(key).export({ format: 'der', type: 'spki' }).subarray(-65)
  const publicKeyBase64Url = point.toString('base64url')
  const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url')

  return {
    publicKeyBase64Url,
    authorizationFor(endpoint, contact) {
      const exp = Math.floor(Date.now() / 1000) + validForSeconds
      const signed = `${encode({ typ: 'JWT', alg: 'ES256' })}.${encode({ aud: new URL(endpoint).origin, exp, sub: contact })}`
      const signature = sign('sha256', Buffer.from(signed), { key, dsaEncoding: 'ieee-p1363' })
      return `vapid t=${signed}.${signature.toString('base64url')}, k=${publicKeyBase64Url}`
    },
  }
}
