/*
 * Exercises the stored sessions against a test database, through the store's own methods and
 * through raw SQL where a row must look older or damaged. Each test opens its own fixture with
 * `using`, so it is disposed of when the callback ends and no rows pass from one test to the next.
 * Most tests write a row, call the method under test, then read the session back, because the
 * boolean answers tell only whether a row was changed. The two migration tests add rows first and
 * then run the migration statements over them by hand.
 */
import { expect, test } from 'vitest'
import type { LimitCutoff } from './session-facts.ts'
import { sessionMetadataMigrations } from '../migrations/session-metadata.ts'
import { taskMigrations } from '../migrations/tasks.ts'
import { openTestDatabase } from './testing/test-database.ts'

const at = '2026-01-01T00:00:00.000Z'
/**
 * The members besides `id` that a write must have, so that each test names only what it is about.
 */
const start = { adapterId: 'codex', createdAt: at, lastActiveAt: at }

test('a save writes the members it has and leaves the others as they are', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  database.saveSessionMetadata({ id: 's', ...start, taskId: 't', terminalId: 'x', overrides: { modeId: 'plan' } })
  database.setSessionLimitCutoff('s', cutoff)
  // The second save leaves out `taskId` and `overrides`, which must survive, whereas the explicit
  // null for `terminalId` must clear it.
  database.saveSessionMetadata({ id: 's', ...start, label: 'Two', terminalId: null, contextNotifiedItems: { note: 3 } })

  const session = database.getSessionMetadata('s')!
  expect(session).toMatchObject({ label: 'Two', taskId: 't', overrides: { modeId: 'plan' }, limitCutoff: cutoff })
  expect(session.contextNotifiedItems).toEqual({ note: 3 })
  // Asks for the key itself, since a member without a value has to be absent and not merely
  // undefined.
  expect('terminalId' in session).toBe(false)
  expect(database.updateSessionMetadata('other', { label: 'x' })).toBe(false)
  expect(database.getAllSessionMetadata()).toHaveLength(1)
})

test('a label that is no title but context of Orvane is dropped from older data', () => {
  using fixture = openTestDatabase()
  fixture.addSessions('<orvane-context> The <orvane-task-resources> block', 'Mend <orvane-context>')
  // Takes the migration by its position, the second in the list, so the order of that list matters
  // here.
  const [, dropLabels] = sessionMetadataMigrations
  fixture.sql(dropLabels!.sql)
  expect(fixture.sql('SELECT label FROM session_metadata ORDER BY label')).toEqual([
    { label: '' },
    { label: 'Mend <orvane-context>' },
  ])
})

test('ids of comments are dropped from older names of sessions and tasks', () => {
  using fixture = openTestDatabase()
  const names = [
    'Comment on a.ts:17 [comment:39183794-…',
    'Context from note:b [context:39183794-aa]',
    'Mend [comment: x]',
  ]
  fixture.addSessions(...names)
  fixture.addTasks(...names)
  // Runs each statement by itself. Splitting at semicolons holds only while no statement has one
  // inside a literal.
  for (const { name, sql } of [...sessionMetadataMigrations, ...taskMigrations])
    if (name.endsWith('drop-comment-ids')) for (const statement of sql.split(';')) fixture.sql(statement)
  const mended = ['Comment on a.ts:17', 'Context from note:b', 'Mend [comment: x]']
  expect(fixture.sql('SELECT label FROM session_metadata ORDER BY label').map(({ label }) => label)).toEqual(mended)
  expect(fixture.sql('SELECT name FROM tasks ORDER BY name').map(({ name }) => name)).toEqual(mended)
})

test('a value that cannot be read is passed over, and said so once', () => {
  using fixture = openTestDatabase()
  const { database, sql, warnings } = fixture
  fixture.addSessions('s')
  sql(
    `UPDATE session_metadata SET turn_retry = '{', overrides = '{"modeId":1}', resume_source = 'x', last_state = 'odd'`,
  )

  expect(database.getSessionMetadata('s')).toMatchObject({ id: 's', resumeSource: { version: 1, store: '' } })
  expect(database.listSessionTurnRetries()).toEqual([])
  // The row has been decoded twice by now, and the second reading must not repeat the warnings of
  // the first.
  expect(warnings).toHaveLength(3)
  // The stored text `{` is no valid JSON, so it has no phase that could match. Without a phase,
  // any text that is present gets cleared.
  expect(database.clearSessionTurnRetry('s', 'pending')).toBe(false)
  expect(database.clearSessionTurnRetry('s')).toBe(true)
})

test('clearing a pending retry leaves an ended one', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addSessions('s')
  const retry = { phase: 'ended', reason: 'restart', tries: 2, at } as const
  database.setSessionTurnRetry('s', retry)
  expect(database.clearSessionTurnRetry('s', 'pending')).toBe(false)
  expect(database.listSessionTurnRetries()).toEqual([{ sessionId: 's', retry }])
  // The order counts: the first call empties the column, so the second finds nothing to clear.
  expect([database.clearSessionTurnRetry('s', 'ended'), database.clearSessionTurnRetry('s')]).toEqual([true, false])
})

test.each([
  { name: 'a conversation that was managed outside is taken back', row: {}, restored: true },
  { name: 'not that of an archived session', row: { archived: true }, restored: false },
  { name: 'not while a fork has no conversation of its own', row: { forkPending: true }, restored: false },
  { name: 'not over a conversation that the session has', row: { resumeHandle: 'own' }, restored: false },
])('$name', ({ row, restored }) => {
  using fixture = openTestDatabase()
  const { database } = fixture
  database.saveSessionMetadata({ id: 's', ...start, platformSessionId: 'c', ...row })
  expect(database.restoreOwnedSessionShape('s')).toBe(restored)
  const session = database.getSessionMetadata('s')!
  expect([session.resumeHandle, session.platformSessionId]).toEqual(
    restored ? ['c', undefined] : [row.resumeHandle ?? '', 'c'],
  )
  expect(database.findStoredAgentSession('codex', 'c')?.id).toBe('s')
  // Some of these rows have an empty `resume_handle`, which an empty id would match if the query
  // didn't rule it out.
  expect(database.findStoredAgentSession('codex', '')).toBeUndefined()
})

test('the conversation scope is written only over what its writer saw', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  database.saveSessionMetadata({ id: 's', ...start, resumeHandle: 'c' })
  const seen = { resumeHandle: 'c', accountId: null, conversationScope: null }
  expect(database.setSessionConversationScope('s', 'a', { ...seen, accountId: 'other' })).toBe(false)
  expect(database.setSessionConversationScope('s', 'a', seen)).toBe(true)
  // `seen` still says that the scope is null, but the write before has made it `a`, so this later
  // writer loses.
  expect(database.setSessionConversationScope('s', 'b', seen)).toBe(false)
  expect(database.getSessionResumeIdentities()).toMatchObject([{ id: 's', conversationScope: 'a' }])
})

test('archiving keeps its first time, and an account is filled in only where there is none', () => {
  using fixture = openTestDatabase()
  const { database, sql } = fixture
  fixture.addSessions('s')
  database.setSessionArchived('s', true)
  // Puts a known time in place of the current one, so that a second archiving that overwrote it
  // would show.
  sql('UPDATE session_metadata SET archived_at = ?', at)
  database.setSessionArchived('s', true)
  expect(database.getSessionMetadata('s')).toMatchObject({ archived: true, archivedAt: at })
  database.setSessionArchived('s', false)
  expect(database.getSessionMetadata('s')).not.toHaveProperty('archivedAt')

  // Only the first call finds the account null; the second must leave `a` in place.
  expect([database.fillSessionAccountId('s', 'a'), database.fillSessionAccountId('s', 'b')]).toEqual([true, false])
  expect(database.getSessionMetadata('s')?.accountId).toBe('a')
})

test('sessions that wait for a usage limit are found by their held prompts and cut-off turns', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addSessions('continues', 'mixed', 'waits')
  const resetAt = Date.parse(at)
  const held = (promptId: string, releaseAt: number | null) => ({
    promptId,
    position: 0,
    text: '',
    quotaHold: { releaseAt },
  })
  database.replaceSessionPendingPrompts('continues', [{ ...held('a', resetAt), limitContinue: true }])
  // `mixed` has one prompt without a release time and one with it. Its hold counts as released at
  // `resetAt`, and the ordinary prompt `b` keeps it out of the sessions held only by a limit
  // continuation.
  database.replaceSessionPendingPrompts('mixed', [{ ...held('a', null), limitContinue: true }, held('b', resetAt)])
  database.setSessionLimitCutoff('waits', { ...cutoff, continueAtReset: { releaseAt: resetAt } })
  // This cutoff has no `continueAtReset`, so `mixed` must not appear among the reset waits.
  database.setSessionLimitCutoff('mixed', cutoff)

  expect(database.getQuotaHeldSessions()).toEqual([
    { sessionId: 'continues', releaseAt: resetAt },
    { sessionId: 'mixed', releaseAt: resetAt },
  ])
  expect(database.listSessionsHeldOnlyByLimitContinue()).toEqual(new Set(['continues']))
  expect(database.listHeldLimitContinues().get('mixed')).toEqual({ releaseAt: null })
  expect(database.getSessionResetWaits().map(({ sessionId }) => sessionId)).toEqual(['waits'])
})

/**
 * Can stand below the tests that use it, because their callbacks run only after the module has
 * been evaluated.
 */
const cutoff: LimitCutoff = {
  at: 1,
  accountId: null,
  producedOutput: true,
  requeued: false,
  promptText: 'go on',
  continuation: false,
}
