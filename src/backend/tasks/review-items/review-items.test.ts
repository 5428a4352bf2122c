/*
 * Checks the life of a review item against a test database: creation and its refusals, attaching
 * to a session, sending and taking back, resolving, replies and read marks, and the move to
 * another task. Each test opens its own database with the tasks `t` and `other`, and a clock that
 * goes up by one on each reading. The tests also record which tasks are announced as changed,
 * since a needless announcement counts as a failure in some of them.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { NewReviewItem } from '#common/reviews/review-item.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { replyPrompt } from './reply-prompt.ts'
import { createReviewItems } from './review-items.ts'

/**
 * Meets all the rules, so a case below fails just because of what it changes.
 */
const comment: NewReviewItem = {
  id: 'c',
  taskId: 't',
  kind: 'comment',
  homeKey: 'home',
  worktreeId: 'w',
  root: '/repo',
  path: 'src/a.ts',
  side: 'additions',
  startLine: 3,
  endLine: 3,
  quoted: ['let a'],
  excerpt: ['-let b', '+let a'],
  baseRevision: 'HEAD~2',
  scope: { commit: 'abc' },
  body: 'Why?',
  originSessionId: null,
}

function open() {
  const database = openTestDatabase()
  onTestFinished(() => database[Symbol.dispose]())
  database.addTasks('t', 'other')
  const { database: db } = database
  const events = new BackendEventEmitter({ logger: createRecordingLogger().logger })
  const announced: string[] = []
  // Holds one entry for each event, so repeats show up as well.
  events.on('review-items-changed', ({ taskId }) => announced.push(taskId))
  // The first reading gives 1001. Two items made one after the other thus have different times,
  // and their order is certain.
  let time = 1000
  const items = createReviewItems({ db, events, now: () => ++time })
  const add = (more: Partial<NewReviewItem> = {}) => items.create({ ...comment, ...more })
  return { db, items, add, announced, delivery: (id = 'c') => items.get(id)?.delivery }
}

// Each case overrides fields of the valid comment. The first breaks two rules, an empty `homeKey`
// and a numeric body, and must name the earlier one.
test.each<{ reason: string; more: Record<string, unknown> }>([
  { reason: 'missing id, task, home or path', more: { homeKey: '', body: 5 } },
  { reason: 'malformed worktree or body', more: { body: 5 } },
  { reason: 'malformed root', more: { root: undefined } },
  { reason: 'malformed origin session', more: { originSessionId: 5 } },
  { reason: 'malformed session to attach to', more: { attachTo: '' } },
  { reason: 'unknown kind or side', more: { kind: 'note' } },
  { reason: 'malformed line range', more: { startLine: 0 } },
  { reason: 'malformed quote', more: { quoted: null } },
  { reason: 'malformed excerpt', more: { excerpt: ['no mark'] } },
  { reason: 'malformed base revision', more: { baseRevision: '--output=x' } },
  { reason: 'malformed scope', more: { scope: { commit: '' } } },
  { reason: 'malformed scope', more: { note: { noteId: 'n' } } },
  { reason: 'body too long', more: { body: 'x'.repeat(20_001) } },
  { reason: 'inverted line range', more: { startLine: 4 } },
  { reason: 'context needs a session to attach to', more: { kind: 'context' } },
  { reason: 'unknown note', more: { note: { noteId: 'n', version: 1 } } },
  { reason: 'id exists', more: {} },
])('a new item is refused: $reason', ({ reason, more }) => {
  const { add, items, announced } = open()
  // A body of exactly 20,000 characters is accepted, the other side of the case with 20,001.
  add({ body: 'x'.repeat(20_000) })
  // Emptied in place, because the listener goes on pushing to this same array.
  announced.length = 0
  // The id is `new`, so that the clash with the first item comes up just in the case meant for it.
  expect(() => add({ id: 'new', ...(reason === 'id exists' && { id: 'c' }), ...more })).toThrow(reason)
  // A refusal leaves no row and tells nobody.
  expect([items.list('t').length, announced]).toEqual([1, []])
})

test('an item comes back as it was written, and one on a note belongs to no file', () => {
  const { db, add, items, announced } = open()
  expect(add()).toEqual({
    ...comment,
    delivery: { state: 'unsent' },
    sends: [],
    replies: [],
    resolvedAt: null,
    resolvedBySessionId: null,
    repliesSeenAt: null,
    sending: false,
    sendingSessionId: null,
    createdAt: 1001,
    updatedAt: 1001,
  })
  const { id: noteId } = db.addTaskFile({ taskId: 't', kind: 'markdown', content: 'Plan' })
  const note = { noteId, version: 1 }
  // The comment brings a root, an excerpt, a revision and a commit along. For a note they must all
  // give way to fixed values, and `deletions` must become `additions`.
  expect(add({ id: 'n', side: 'deletions', note })).toMatchObject({
    note,
    path: `note:${noteId}`,
    worktreeId: '',
    root: null,
    side: 'additions',
    excerpt: null,
    baseRevision: null,
    scope: 'working',
  })
  expect(items.list('t').map(({ id }) => id)).toEqual(['c', 'n'])
  expect(announced).toEqual(['t', 't'])
  // Once the note is deleted, a new comment on it is refused just like one on a note that never
  // was.
  db.deleteTaskFile('t', noteId, { kind: 'user', sessionId: null })
  expect(() => add({ id: 'late', note })).toThrow('unknown note')
})

test('an item goes with one prompt, and comes back when that is taken back', () => {
  const { add, items, announced, delivery } = open()
  add()
  items.attach('t', ['c'], 's')
  expect(delivery()).toEqual({ state: 'attached', sessionId: 's' })

  // Returns the function that ends the sending. Until then the body can't be changed.
  const endSend = items.beginSend('s', ['c'], 'p1')
  expect(items.get('c')).toMatchObject({ sending: true, sendingSessionId: 's' })
  expect(() => items.updateBody('t', 'c', 'New')).toThrow('can’t be changed')
  // An attachment made during the sending must not win: the item ends up with session `s`, which
  // got the prompt.
  items.attach('t', ['c'], 'elsewhere')
  announced.length = 0
  // The same id twice in one call, and the same prompt in a second call, still make one send and
  // one announcement.
  items.markSent('s', ['c', 'c'], 'p1')
  items.markSent('s', ['c'], 'p1')
  endSend()
  expect(announced).toEqual(['t'])
  const { sends, sending } = items.get('c')!
  expect([delivery(), sends.length, sending]).toEqual([{ state: 'sent', sessionId: 's' }, 1, false])
  expect(() => items.updateBody('t', 'c', 'New')).toThrow('can’t be changed')

  // A sent item moves to another session just when the prompt named is the one that it went with.
  // `other prompt` changes nothing, `p1` does.
  items.attach('t', ['c'], 'next', 'other prompt')
  expect(delivery()).toEqual({ state: 'sent', sessionId: 's' })
  items.attach('t', ['c'], 'next', 'p1')
  items.markSent('next', ['c'], 'p2')
  items.resolve('t', ['c'])
  // Taking back `p2` leaves the send with `p1`, so the delivery falls back to session `s`.
  items.revertSend('next', 'p2')
  expect(delivery(), 'a resolved one goes back to where it was sent before').toEqual({ state: 'sent', sessionId: 's' })
  items.reopen('t', ['c'])
  // Now the last send is taken back. The item, reopened before, is attached to `s` again, and its
  // body can be changed once more.
  items.revertSend('s', 'p1')
  expect(delivery()).toEqual({ state: 'attached', sessionId: 's' })
  expect(items.updateBody('t', 'c', 'New').body).toBe('New')
})

test('a comment that leaves its prompt stays, context goes', () => {
  const { add, items, delivery } = open()
  // `a` is a comment and `b` is context, both attached to session `s`.
  const addBoth = () => ['a', 'b'].forEach((id) => add({ id, attachTo: 's', kind: id === 'a' ? 'comment' : 'context' }))
  addBoth()
  // The items belong to `t`, so a call for another task does nothing and doesn't throw.
  items.detach('other', ['a', 'b'])
  expect(items.list('t')).toHaveLength(2)
  // Context has no use outside a prompt and is deleted, while the comment becomes unsent.
  items.detach('t', ['a', 'b'])
  expect([delivery('a'), delivery('b')]).toEqual([{ state: 'unsent' }, undefined])

  // `b` is already gone, so with `a` removed both ids are free for `addBoth`.
  items.remove('t', ['a'])
  addBoth()
  // The callback answers whether a session is still in use. With true the attachments stay, and
  // with false they end as if detached.
  items.sweepRetiredAttachments((sessionId) => sessionId === 's')
  expect(delivery('a')).toEqual({ state: 'attached', sessionId: 's' })
  items.sweepRetiredAttachments(() => false)
  expect([delivery('a'), delivery('b')]).toEqual([{ state: 'unsent' }, undefined])

  items.attach('t', ['a'], 's')
  // Resolving takes an attached comment out of its prompt, and it can't be attached again while it
  // is resolved.
  items.resolve('t', ['a'])
  expect(delivery('a')).toEqual({ state: 'unsent' })
  expect(() => items.attach('t', ['a'], 's')).toThrow('a resolved comment cannot go in a prompt')
})

test('a prompt adds one reply, which is news until it is read', () => {
  const { add, items } = open()
  add()
  add({ id: 'x', kind: 'context', attachTo: 's' })
  const reply = { taskId: 't', itemId: 'c', author: 'agent', sessionId: 's', promptId: 'p', body: 'So' } as const
  const [first] = items.addReply(reply).replies
  // A second reply from the same prompt is dropped without an error, and the first text stays.
  expect(items.addReply({ ...reply, body: 'Again' }).replies).toEqual([first])
  const { createdAt } = first!

  // A mark from before the reply leaves it unread.
  items.markRead('t', ['c'], createdAt - 1)
  expect(items.get('c')!.repliesSeenAt).toBeNull()
  // A mark a little past the reply is stored as the reply's own time, so it can't cover a later
  // reply that nobody has read.
  items.markRead('t', ['c'], createdAt + 0.5)
  expect(items.get('c')!.repliesSeenAt).toBe(createdAt)
  items.markUnread('t', 'c')
  expect(items.get('c')!.repliesSeenAt).toBeLessThan(createdAt)
  // Answering with `seenUpTo` marks the agent's reply as read in the same call.
  const answer = { ...reply, author: 'user', promptId: 'q', seenUpTo: createdAt } as const
  expect(items.addReply(answer)).toMatchObject({ repliesSeenAt: createdAt, replies: [{}, { author: 'user' }] })
  // Taking back prompt `q` removes the person's reply that went with it. The agent's reply came
  // from `p` and stays.
  items.revertSend('s', 'q')
  expect(items.get('c')!.replies).toHaveLength(1)

  // Pairs with `reasons` by position. An item of another task is reported as not found, like one
  // that doesn't exist.
  const refused = [{ body: ' ' }, { body: 'x'.repeat(20_001) }, { itemId: 'x' }, { taskId: 'other' }]
  const reasons = ['empty reply', 'body too long', 'only a comment has replies', 'No review item: c']
  refused.forEach((more, index) => expect(() => items.addReply({ ...reply, ...more })).toThrow(reasons[index]))
  expect(() => items.markRead('t', ['c'], Number.NaN)).toThrow('malformed read mark')
})

test.each([
  { name: 'its own', folder: '/repo', place: 'src/a.ts:3' },
  { name: 'another', folder: '/docs', place: '/repo/src/a.ts:3' },
])('an agent that gets a reply is told where the lines are when they are in $name worktree', ({ folder, place }) => {
  const { add } = open()
  // The path is relative when the file lies below the agent's folder, and whole otherwise, as
  // `src/a.ts` alone would mean something else there.
  expect(replyPrompt(add(), 'So.', folder)).toBe(`Reply to the comment on ${place} [comment:c]\n> Why?\n\nSo.`)
})

test('comments on a worktree go along when another task gets it', () => {
  const { db, add, items, announced } = open()
  const { id: repoId } = db.addRepo({ path: '/repo', name: 'repo' })
  // The home key here is made of the task and the worktree, and the move has to rewrite it.
  add({ homeKey: 't:w' })
  db.addTaskWorktree('t', repoId, 'w', 'fix')
  db.addTaskWorktree('other', repoId, 'w', 'fix')
  // Both tasks hold the worktree at this point. The move is checked after `t` has given it up.
  items.followWorktrees()
  db.removeTaskWorktree('t', 'w')
  announced.length = 0
  items.followWorktrees()
  expect(items.list('other')).toMatchObject([{ id: 'c', homeKey: 'other:w' }])
  // Both tasks are told, once each: one has lost the comment and the other has gained it.
  expect([items.list('t'), announced]).toEqual([[], ['t', 'other']])
})
