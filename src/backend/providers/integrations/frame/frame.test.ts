/*
 * Exercises stored sessions, the gate and the etags. The first two tests run as sequences, in
 * which an expectation depends on the steps before it, while the etag test only compares strings.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { ConfiguredIntegrationService } from './configured-connections.ts'
import { issueEtag, pullRequestEtag } from './etag-fields.ts'
import { createGate } from './gate.ts'
import { sessionFromCloudToken } from './session.ts'
import { createIntegrationStorage } from './stored-values.ts'

afterEach(() => void vi.useRealTimers())

/**
 * The token defaults to the id, so the session stored for b holds the token 'b', which a later
 * expectation looks for.
 */
const sessionOf = (id: string, accessToken = id) =>
  sessionFromCloudToken('github', { id, provider: 'github', domain: '' }, { accessToken, expiresIn: 0 })

test('stored sessions: the primary passes on, a late store loses to a removal, and only garbage is deleted', async () => {
  using stored = openTestDatabase()
  const storage = createIntegrationStorage(stored.database, { encrypt: (text) => Buffer.from(text), decrypt: String })
  const configured = new ConfiguredIntegrationService(storage)
  for (const id of ['a', 'b']) await configured.storeSession('github', sessionOf(id))

  // The mark is taken before the removal, as by a store that was already under way, so the store
  // of a that follows is turned down.
  const signOutMark = configured.getSignOutMark()
  await configured.deleteConnection('github', 'a')
  expect(await configured.storeSession('github', sessionOf('a'), { signOutMark })).toBe(false)
  expect(await configured.storeSession('github', sessionOf('b', 'new'), { expectedStoredAccessToken: 'old' })).toBe(
    false,
  )
  expect(new ConfiguredIntegrationService(storage).getConfigured()).toMatchObject([{ id: 'b', primary: true }])

  // A secret that can't be read gives no session, but must not delete anything: the next
  // expectation still finds b and its token.
  const locked = new ConfiguredIntegrationService({ ...storage, getSecret: () => Promise.reject(new Error('locked')) })
  expect(await locked.getStoredSession('github', {})).toBeUndefined()
  expect(await configured.getStoredSession('github', {})).toMatchObject({ accessToken: 'b' })
  await storage.storeSecret('session:cloud:github|b', 'no JSON')
  expect(await configured.getStoredSession('github', {})).toBeUndefined()
  expect(configured.getConfigured()).toEqual([])
})

test('a gate shares equal calls, and frees its slot at the time limit', async () => {
  vi.useFakeTimers()
  const gate = createGate()
  const hung = gate('read', [1], () => new Promise(() => {}))
  expect(gate('read', [1], async () => 'shared')).toBe(hung)
  expect(await gate('read', [2], async () => 'other')).toBe('other')
  // The handler is attached before the clock moves, or the rejection would go unhandled.
  const failure = hung.catch(String)
  await vi.advanceTimersByTimeAsync(300_000)
  expect(await failure).toContain('Gate timeout: read exceeded 300000ms')
  // The first operation never settles, so only the time limit can have removed its entry.
  expect(await gate('read', [1], async () => 'again')).toBe('again')
})

test('etags keep the places of absent fields, and name their includes in one order', () => {
  const updatedDate = new Date(5)
  expect(pullRequestEtag({ state: 'opened', updatedDate })).toBe('pr1:["opened",null,5,null]')
  // The includes are asked for as checks, mergeable, but come out in the order of the table in
  // etag-fields.ts.
  expect(pullRequestEtag({ state: 'opened', updatedDate, mergeableState: 'CONFLICTS' }, ['checks', 'mergeable'])).toBe(
    'pr1+mergeable+checks:["opened",null,5,null,"CONFLICTS",null]',
  )
  expect(issueEtag({ state: 'closed', updatedDate, syncedWithKeys: null })).toBe(
    'is1:["closed",5,"synced-with:unknown"]',
  )
})
