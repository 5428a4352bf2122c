/*
 * Makes and checks the signed tokens with which a device answers a request from a notice. `mint`
 * writes the claims as JSON in base64url and appends a dot and an HMAC-SHA256 of that text.
 * `verify` compares the signature before it parses the claims, then checks their shape and last
 * their expiry. Both use one key from the database, which is created when first needed.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

const offerRef = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('permission'),
    sessionId: z.string(),
    requestId: z.string(),
    allowOptionId: z.string().optional(),
    denyOptionId: z.string().optional(),
  }),
  z.object({ kind: z.literal('approval'), approvalId: z.string(), mayApprove: z.boolean() }),
])
const actionClaims = z.object({ v: z.literal(1), ref: offerRef, dev: z.string(), exp: z.number(), n: z.string() })

/** What the buttons of a notice are for: a permission request or an approval. */
export type OfferRef = z.infer<typeof offerRef>
export type PushActionClaims = z.infer<typeof actionClaims>
/** The `answerKey` of a notice. It lets one device answer one request without having its page open. */
export type PushActionToken = string

export interface PushActionTokens {
  mint(ref: OfferRef, deviceSessionId: string): PushActionToken
  /** Checks a token. The caller must check whether the device is still paired. */
  verify(token: string): { status: 'valid'; claims: PushActionClaims } | { status: 'expired' | 'invalid' }
}

const keyBytes = 32
const lifetimeMs = 24 * 60 * 60_000

export function createPushActionTokens(db: Pick<AppDatabase, 'getPushKey' | 'setPushKey'>): PushActionTokens {
  // A stored key of the wrong length is replaced just like a missing one. Tokens signed with an
  // earlier key then count as invalid, not as expired.
  function readKey() {
    const stored = db.getPushKey('action')
    if (stored?.length === keyBytes) return stored
    const key = randomBytes(keyBytes)
    db.setPushKey('action', key)
    return key
  }
  const signatureOf = (encoded: string) => createHmac('sha256', readKey()).update(encoded).digest('base64url')

  return {
    mint(ref, dev) {
      // The expiry is in milliseconds, 86,400,000 after now. The random `n` makes two tokens
      // differ even if they are minted for the same offer in the same millisecond.
      const claims = { v: 1, ref, dev, exp: Date.now() + lifetimeMs, n: randomBytes(12).toString('base64url') }
      const encoded = Buffer.from(JSON.stringify(claims)).toString('base64url')
      return `${encoded}.${signatureOf(encoded)}`
    },
    verify(token) {
      // Base64url contains no dot, so the first one ends the claims. An index of 0 means that the
      // claims are empty.
      const dot = token.indexOf('.')
      if (dot <= 0) return { status: 'invalid' }
      const encoded = token.slice(0, dot)
      const [given, expected] = [Buffer.from(token.slice(dot + 1)), Buffer.from(signatureOf(encoded))]
      // `timingSafeEqual` throws for buffers of different lengths, so the lengths are compared
      // first.
      if (given.length !== expected.length || !timingSafeEqual(given, expected)) return { status: 'invalid' }
      const { data: claims } = actionClaims.safeParse(parseJson(Buffer.from(encoded, 'base64url').toString()))
      if (!claims) return { status: 'invalid' }
      return claims.exp <= Date.now() ? { status: 'expired' } : { status: 'valid', claims }
    },
  }
}
