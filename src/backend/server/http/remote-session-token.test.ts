/*
 * Checks session tokens against a real test database: their term, their signature, revocation and
 * renewal. Times are passed in as offsets from a fixed moment, so no test waits or depends on the
 * clock.
 */
import { createHmac } from 'node:crypto'
import { expect, test } from 'vitest'
import { openTestBackend } from '../testing/test-backend.ts'
import { issueRemoteSessionToken, verifyRemoteSessionToken } from './remote-session-token.ts'

const hourMs = 3_600_000
const now = Date.parse('2026-01-01T00:00:00Z')

test('a token is good for as long as the row behind it, and for what the row says', () => {
  const { db } = openTestBackend().root
  const issued = issueRemoteSessionToken(db, { role: 'client', ttlMs: 2 * hourMs, label: 'Phone' }, now)
  const { sessionId, token, expiresAt } = issued
  // One hour of two is left here, which is not less than half the term, so the expiry stays as
  // issued.
  expect(verifyRemoteSessionToken(db, token, now + hourMs)).toEqual({
    sessionId,
    role: 'client',
    userId: null,
    label: 'Phone',
    expiresAt,
  })
  expect(db.getRemoteSession(sessionId)?.lastConnectedAt).toBe('2026-01-01T01:00:00.000Z')
  // The end itself no longer counts: a session is valid only while its expiry lies after now.
  expect(verifyRemoteSessionToken(db, token, now + 2 * hourMs)).toBeNull()

  const [payload = ''] = token.split('.')
  const content = JSON.parse(Buffer.from(payload, 'base64url').toString()) as object
  const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
  const sign = (text: string) =>
    `${text}.${createHmac('sha256', db.getRemoteSessionKey()).update(text).digest('base64url')}`
  // Signing the unchanged content again passes, which shows that the refusals below come from what
  // was altered and not from this helper.
  expect(verifyRemoteSessionToken(db, sign(encode(content)), now)).not.toBeNull()
  // The first keeps the old signature over a changed role. The next three are signed correctly but
  // fail on version, session or JSON, and the rest lack a part.
  for (const forged of [
    `${encode({ ...content, role: 'owner' })}.${token.split('.')[1]}`,
    sign(encode({ ...content, v: 2 })),
    sign(encode({ ...content, sid: 'unknown' })),
    sign('no-json'),
    payload,
    `${payload}.`,
    `.${token.split('.')[1]}`,
    '',
  ]) {
    expect(verifyRemoteSessionToken(db, forged, now)).toBeNull()
  }

  // Checked at the time of issue, so that only the revocation can be the reason.
  db.revokeRemoteSession(sessionId, new Date(now).toISOString())
  expect(verifyRemoteSessionToken(db, token, now)).toBeNull()
})

test('a browser stays signed in while it is used, and a desktop only for as long as it was let in', () => {
  const { db } = openTestBackend().root
  const browser = issueRemoteSessionToken(db, { role: 'client', ttlMs: 10 * hourMs }, now).token
  const desktop = issueRemoteSessionToken(db, { role: 'owner', ttlMs: 10 * hourMs, forDesktops: true }, now).token
  const hoursLetIn = (token: string, ...hours: number[]) =>
    hours.filter((hour) => verifyRemoteSessionToken(db, token, now + hour * hourMs))
  // Each check may move the end, so the hours must ascend. With a term of 10 hours, use at 6 moves
  // it to 16, at 12 to 22 and at 21 to 31, where hour 31 is refused. The desktop's end stays at
  // 10.
  expect(hoursLetIn(browser, 6, 12, 21, 31)).toEqual([6, 12, 21])
  expect(hoursLetIn(desktop, 6, 12)).toEqual([6])
})

test('the key that signs tokens is in no setting', () => {
  const { db } = openTestBackend().root
  const key = Buffer.from(db.getRemoteSessionKey())
  // A second read must give the same bytes, since a changed key would void the tokens signed
  // before.
  expect(db.getRemoteSessionKey()).toEqual(new Uint8Array(key))
  const settings = JSON.stringify(db.getSettings())
  for (const encoding of ['hex', 'base64', 'base64url'] as const) expect(settings).not.toContain(key.toString(encoding))
})
