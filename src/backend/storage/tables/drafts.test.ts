/*
 * Checks two kinds of drafts: editor drafts, where the last write wins, and task drafts, where a
 * write must name the revision that it replaces. It also shows that neither kind outlives the
 * session or task it belongs to.
 */
import { expect, test } from 'vitest'
import { openTestDatabase } from './testing/test-database.ts'

test('an emptied editor draft is gone', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  database.setEditorDraft('task', 't', 'title', 'a')
  database.setEditorDraft('task', 't', 'title', 'b')
  expect(database.getEditorDraft('task', 't', 'title')).toBe('b')
  database.setEditorDraft('task', 't', 'title', '')
  // An empty text deletes the row instead of storing it, so the draft reads as null and its table
  // is missing from the count.
  expect([database.getEditorDraft('task', 't', 'title'), fixture.countRows().editor_drafts]).toEqual([null, undefined])
})

test('a task’s draft is written only over the revision that its writer knows', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  const draft = { text: 'a', metadata: { mode: 'plan' }, attachments: [{ name: 'x' }] }
  // A null revision means that the writer knows of no draft, so it succeeds only while there is
  // none.
  const first = database.putTaskDraft('t', 'd', draft, null)
  const rev = first.status === 'saved' ? first.rev : 0
  const current = { taskId: 't', draftId: 'd', ...draft, rev }
  expect(rev).toBeGreaterThan(Date.now() - 60_000)
  // The draft exists now, so null no longer fits. The refusal carries the stored draft, which lets
  // the writer see what it would have replaced.
  expect(database.putTaskDraft('t', 'd', { ...draft, text: 'b' }, null)).toEqual({ status: 'stale', current })
  expect(database.deleteTaskDraft('t', 'd', rev - 1)).toEqual({ status: 'stale', current })
  expect(database.listTaskDrafts('t')).toEqual([current])

  // Within one millisecond revisions still rise, also those of other drafts.
  const revs = Array.from({ length: 50 }, (_, index) => database.putTaskDraft('t', `n${index}`, draft, null))
  const rising = revs.map((result) => (result.status === 'saved' ? result.rev : 0))
  // The set drops repeated numbers and the sort orders them, so the lists are equal only if each
  // revision is greater than the one before.
  expect(rising).toEqual([...new Set(rising)].toSorted((a, b) => a - b))

  expect(database.deleteTaskDraft('t', 'd', rev)).toEqual({ status: 'deleted' })
  expect(database.deleteTaskDraft('t', 'd', rev)).toEqual({ status: 'absent' })
  fixture.sql('DELETE FROM tasks')
  // Without its task a draft is refused with a status of its own, not with an error.
  expect(database.putTaskDraft('t', 'd', draft, null)).toEqual({ status: 'task-gone' })
  expect(fixture.countRows()).toEqual({})
})

test('what somebody had begun to write in a session or a task goes with it, also when it comes late', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  const now = new Date().toISOString()
  database.saveSessionMetadata({ id: 's', adapterId: 'a', createdAt: now, lastActiveAt: now })
  database.setEditorDraft('session', 's', 'prompt', 'a')
  database.setEditorDraft('task', 't', 'title', 'b')
  database.deleteSessionMetadata('s')
  // This write arrives after the session is gone. It must neither fail nor leave a row that
  // nothing would clean up later.
  database.setEditorDraft('session', 's', 'prompt', 'a, sent by a page that closes')
  expect(database.getEditorDraft('session', 's', 'prompt')).toBeNull()
  fixture.sql('DELETE FROM tasks')
  database.setEditorDraft('task', 't', 'title', 'b, sent by a page that closes')
  expect(database.getEditorDraft('task', 't', 'title')).toBeNull()
})
