/*
 * Checks the rules for comments across several modules: which session a reply goes to, what state
 * a comment is in, how lists are grouped, where a comment opens and how a discarded draft comes
 * back. Most tests build items with `item`, pass them to a function and compare the result,
 * without rendering anything. The last test differs: it works on the shared drafts and texts of
 * the page and reaches the undo action through a spy on the toast.
 */
import { expect, test, vi } from 'vitest'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { CommentDraft } from '../comment-placement.ts'
import { groupComments } from '../list/comment-groups.ts'
import { changesViewOfComment, locateComment } from '../list/comment-location.ts'
import { groupQueued } from '../sending/queued-groups.ts'
import { commentHomes } from './comment-homes.ts'
import { commentStatus, isBeingWorkedOn, replySession, sendControl, type SessionCandidate } from './comment-status.ts'
import { commentTexts } from './comment-texts.ts'
import { discardCommentDraft } from './discard-comment-draft.ts'

const item = (part: Partial<ReviewItem>): ReviewItem => ({
  id: 'one',
  taskId: 'task',
  kind: 'comment',
  homeKey: 'tree',
  worktreeId: '',
  root: '/tree',
  path: 'a.ts',
  side: 'additions',
  startLine: 1,
  endLine: 1,
  quoted: [],
  excerpt: null,
  baseRevision: null,
  scope: 'working',
  body: 'Why?',
  originSessionId: null,
  delivery: { state: 'unsent' },
  sends: [],
  replies: [],
  resolvedAt: null,
  resolvedBySessionId: null,
  repliesSeenAt: null,
  sending: false,
  sendingSessionId: null,
  createdAt: 1,
  updatedAt: 1,
  ...part,
})
/**
 * The cast leaves out the other fields, `working` among them, so these sessions count as idle.
 */
const session = (id: string) => ({ id, label: id }) as SessionCandidate
const candidates = [session('s'), session('t')]
const sentTo = (sessionId: string, sentAt: number) => ({ sessionId, sentAt, promptId: null })
const reply = (author: 'user' | 'agent', sessionId: string, createdAt: number) => ({
  author,
  sessionId,
  createdAt,
  promptId: null,
  body: '',
})

test('a reply goes to the session that talked last, and of two at the same time to the one of the reply', () => {
  const sends = [sentTo('t', 5), sentTo('s', 7)]
  expect(replySession(item({ sends }), candidates)?.id).toBe('s')
  // Both entries are at 7, so this pins down the tie: the reply wins over the send.
  expect(replySession(item({ sends, replies: [reply('user', 't', 7)] }), candidates)?.id).toBe('t')
  // What an agent says by itself doesn't move the conversation.
  expect(replySession(item({ sends, replies: [reply('agent', 't', 9)] }), candidates)?.id).toBe('s')
  // Has no sends, so the session comes from the delivery, and 'closed' is not among the
  // candidates.
  const closed = { delivery: { state: 'sent', sessionId: 'closed' } } as const
  expect(replySession(item(closed), candidates)).toBeNull()
})

test('an agent works on a comment until it answers, and again once it is told more', () => {
  const busy = [{ ...session('s'), working: true }]
  const sends = [sentTo('s', 5)]
  const answered = [reply('agent', 's', 7)]
  expect(isBeingWorkedOn(item({ sends }), busy)).toBe(true)
  // The same sends, but the session isn't working.
  expect(isBeingWorkedOn(item({ sends }), candidates)).toBe(false)
  expect(isBeingWorkedOn(item({ sends, replies: answered }), busy)).toBe(false)
  // Told at 5, answered at 7, told again at 9: the newest word is the person's.
  expect(isBeingWorkedOn(item({ sends, replies: [...answered, reply('user', 's', 9)] }), busy)).toBe(true)
  expect(isBeingWorkedOn(item({ sends, resolvedAt: 8 }), busy)).toBe(false)
})

test('a comment on its way counts as queued, and one without a record of its sending as sent when it last changed', () => {
  // The delivery is still 'unsent' here; only `sendingSessionId` makes it attached.
  expect(commentStatus(item({ sendingSessionId: 's' }), candidates)).toEqual({
    kind: 'attached',
    session: candidates[0],
    sending: true,
  })
  const sent = item({ delivery: { state: 'sent', sessionId: 's' }, updatedAt: 42 })
  expect(commentStatus(sent, candidates)).toMatchObject({ kind: 'sent', sentAt: 42 })
})

test('nothing to send needs no reason, and an open edit is named first', () => {
  // An edit is pending and the target is still being found, yet with a count of 0 no reason is
  // given.
  expect(sendControl(0, { kind: 'finding' }, true)).toEqual({ enabled: false })
  expect(sendControl(1, { kind: 'finding' }, true).reason).toBe('edit-pending')
  expect(sendControl(1, { kind: 'start', taskId: 'task' }, false).enabled).toBe(true)
})

const worktree = (resourceId: string) => ({
  resourceId,
  worktreeId: resourceId,
  repoId: 'r',
  repoName: 'shop',
  path: `/${resourceId}`,
  branch: resourceId,
})

test('comments are grouped by worktree, then by file, and an unread answer comes first among the states', () => {
  const comments = [
    item({ id: 'second', homeKey: 'b', path: 'a.ts' }),
    item({ id: 'below', homeKey: 'a', path: 'z.ts', startLine: 9 }),
    item({ id: 'first', homeKey: 'a', path: 'z.ts', replies: [reply('agent', 's', 3)] }),
    item({ id: 'done', homeKey: 'a', path: 'z.ts', resolvedAt: 4 }),
  ]
  // `done` is resolved, so this view leaves it out unless its id is among those passed as kept.
  const view = { groupBy: 'file', sortBy: 'line', showResolved: false } as const
  const [a, b] = [worktree('a'), worktree('b')]
  const idsOf = (options: Parameters<typeof groupComments>[1]) =>
    groupComments(comments, options, [a, b], new Set()).map(({ items }) => items.map(({ id }) => id))
  expect(idsOf(view)).toEqual([['first', 'below'], ['second']])
  expect(groupComments(comments, view, [a, b], new Set())[0]?.worktree).toBe(a)
  // With a single worktree in the list, the first group doesn't name one.
  expect(groupComments(comments, view, [a], new Set())[0]?.worktree).toBeUndefined()
  // `first` has an answer at 3 and was never seen, so it leads; resolved comments close the list.
  expect(idsOf({ ...view, groupBy: 'status', showResolved: true })).toEqual([['first'], ['below', 'second'], ['done']])
  // Its answer is still to be read, or was read just now.
  const [{ items } = { items: [] }] = groupComments(comments, view, [a, b], new Set(['done']))
  // Kept although `showResolved` is off, since its id is in the last argument.
  expect(items.map(({ id }) => id)).toContain('done')
})

test('a comment opens in the scope that has its lines', () => {
  // `a.ts`, the default path of `item`, has uncommitted changes and `h` is the head commit. The
  // cases below vary one of these at a time.
  const facts = { head: 'h', uncommitted: new Set(['a.ts']) }
  const scopeOf = (part: Partial<ReviewItem>) => changesViewOfComment(item(part), 'tree', facts).scope
  expect(scopeOf({})).toEqual({ kind: 'working' })
  expect(scopeOf({ path: 'committed.ts' })).toEqual({ kind: 'all' })
  // A comment on the head commit needs no pick, while one on another commit picks it as both ends
  // of the range.
  expect(scopeOf({ scope: { commit: 'h' } })).toEqual({ kind: 'commits', pick: null })
  expect(scopeOf({ scope: { commit: 'x' } })).toEqual({ kind: 'commits', pick: { oldest: 'x', newest: 'x' } })
  expect(changesViewOfComment(item({ side: 'deletions' }), 'tree', facts).view).toBe('changes')
})

test('a comment outside of the shown worktrees opens its file, unless its worktree was removed', () => {
  const kindOf = (part: Partial<ReviewItem>) => locateComment(item(part), [worktree('tree')]).kind
  expect(kindOf({})).toBe('here')
  expect(kindOf({ homeKey: 'removed' })).toBe('gone')
  // No root at all, only an absolute path, so there is no worktree that could have been removed.
  expect(kindOf({ homeKey: 'task:', root: null, path: '/tmp/log.txt' })).toBe('open-file')
  expect(kindOf({ homeKey: 'unbound:/other', root: '/other' })).toBe('open-file')
})

test('comments that wait for a closed session are set apart', () => {
  const waitsFor = (id: string, sessionId: string) => item({ id, delivery: { state: 'attached', sessionId } })
  // One comment for each outcome: unsent, waiting for a listed session, waiting for an unlisted
  // one, and resolved, which lands in none of the three lists.
  const groups = groupQueued(
    [item({}), waitsFor('a', 't'), waitsFor('b', 'closed'), item({ id: 'c', resolvedAt: 1 })],
    candidates,
  )
  expect(groups.unsent.map(({ id }) => id)).toEqual(['one'])
  expect(groups.queued.map((group) => group.session.id)).toEqual(['t'])
  expect(groups.missing.map(({ id }) => id)).toEqual(['b'])
})

test('a comment that was discarded while it was written can be taken back, and so can what was begun since', () => {
  const tell = vi.spyOn(toast, 'info').mockReturnValue('')
  // Looks up the last toast at the time of the call, so a second undo presses the button of the
  // toast that the first undo raised.
  const undo = () => void tell.mock.lastCall![0].actions![0]!.onClick()
  const write = (path: string, text: string) => {
    commentHomes.setDraft('tree', { path } as CommentDraft)
    commentTexts.set('draft:tree', text)
  }
  const written = () => [commentHomes.draftOf('tree')?.path, commentTexts.read('draft:tree')]
  write('a.ts', 'Why so long?')
  discardCommentDraft('tree')
  expect(written()).toEqual([undefined, undefined])
  write('b.ts', 'And here?')
  // Undo first discards `b.ts`, which raises a toast of its own, and then puts `a.ts` back. That
  // order is what makes the next undo possible.
  undo()
  expect(written()).toEqual(['a.ts', 'Why so long?'])
  undo()
  expect(written()).toEqual(['b.ts', 'And here?'])
  // Drafts outlive the test in module state, so the last one is let go here.
  commentHomes.discardDraft('tree')
})
