/*
 * Checks, without rendering anything, the plain functions behind review comments: where a comment
 * or quote goes, how it is worded in a prompt and taken out again, which replies count as unread,
 * and how a failed reply is judged. The builders `option`, `item` and `reply` fill in default
 * records, and a case names just the fields it changes. The expected texts lean on those defaults,
 * so changing one can break tests far below. The last group swaps functions of the shared `toast`
 * object while a case runs.
 */
import { QueryClient } from '@tanstack/react-query'
import { describe, expect, test } from 'vitest'
import type { ReviewItem, ReviewReply } from '#common/reviews/review-item.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { ReviewReplyInput } from '#contract/requests/signatures.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import {
  commentHome,
  commentWorktreeChoices,
  type BoundWorktree,
  type CommentContainer,
} from '#ui/work/git/comment-home.ts'
import { quoteHeaderLine, withoutItemIds } from '#common/reviews/quote-header.ts'
import { chooseQuoteTarget, quoteTargetOption, type QuoteTargetOption } from './quote-target.ts'
import { agentReplyRows } from './reply-chips.ts'
import { buildReviewPrompt, withoutComments } from './review-prompt.ts'
import { holdIds, releaseIds } from './use-held-review-items.ts'
import { sendReviewReply } from './use-send-review-reply.ts'

/**
 * The first path ends in a slash while `here` has none, so the first case also proves that a
 * trailing slash doesn't keep a folder from matching its worktree.
 */
const bound: BoundWorktree[] = [
  { resourceId: 'r1', worktreeId: 'w1', repoPath: '/repos/shop/', branch: 'fix', repoLabel: 'shop' },
  { resourceId: 'r2', worktreeId: 'w2', repoPath: '/repos/docs', branch: 'fix', repoLabel: 'docs' },
]
const here: CommentContainer = { kind: 'worktree', root: '/repos/shop', relPath: 'a.ts' }
const elsewhere: CommentContainer = { kind: 'worktree', root: '/tmp/other', relPath: 'a.ts' }
/**
 * `w9` is not among the bound worktrees. The case without a folder expects the key `t1:w9`, made
 * of task and worktree, where a bound worktree gives its resource id, such as `r1`.
 */
const origin = { sessionId: 's1', taskId: 't1', worktreeId: 'w9' }

describe('a comment belongs', () => {
  test.each([
    {
      name: 'to the worktree of its task',
      container: here,
      from: undefined,
      home: { storeKey: 'r1', taskId: 't2', worktreeId: 'w1', root: '/repos/shop' },
    },
    { name: 'nowhere outside of the task', container: elsewhere, from: undefined, home: { kind: 'no-conversation' } },
    {
      name: 'to the task of the session that it was quoted from',
      container: elsewhere,
      from: origin,
      home: { taskId: 't1', root: '/tmp/other', originSessionId: 's1' },
    },
    {
      name: 'to the session’s worktree without a folder',
      container: undefined,
      from: origin,
      home: { storeKey: 't1:w9', path: '/x/a.ts' },
    },
    {
      name: 'nowhere without a folder and a session',
      container: undefined,
      from: undefined,
      home: { kind: 'no-conversation' },
    },
  ])('$name', ({ container, from, home }) => {
    // The container is spread in, so that the key is absent rather than undefined when a case has
    // none. `t2` is the task asked about: a home in `t1` can only have come from `origin`.
    expect(commentHome({ path: '/x/a.ts', ...(container && { container }) }, 't2', from, bound)).toMatchObject(home)
  })

  test('to one of the task’s worktrees, or to the only one that it can be about', () => {
    // `toBe` asks for the very same array, not for an equal copy.
    expect(commentWorktreeChoices(here, bound, () => '').choices).toBe(bound)
    const { chosen, choices } = commentWorktreeChoices(elsewhere, bound, () => 'Other')
    expect(choices).toEqual([chosen])
    expect(chosen).toMatchObject({ repoPath: '/tmp/other', branch: 'other', repoLabel: 'Other' })
  })
})

const option = (id: string, more: Partial<QuoteTargetOption> = {}): QuoteTargetOption => ({
  id,
  taskId: 't',
  label: id,
  adapterId: 'a',
  adapterName: 'A',
  mode: 'chat',
  worktreeId: 'w',
  worktreePath: '/w',
  live: true,
  lastActiveMinute: 1,
  working: false,
  createdAt: '2026-01-01',
  ...more,
})
/**
 * The two pull in opposite directions: `two` is in the worktree `w` that the cases ask for by
 * default, while `one` is in another but was active later, 9 against 1. With `worktreeId: 'x'`
 * neither matches, so activity picks `one`.
 */
const [one, two] = [option('one', { worktreeId: 'other', lastActiveMinute: 9 }), option('two')]

test.each([
  {
    name: 'a choice beats all',
    ask: { chosenSessionId: 'two', originSessionId: 'one', shown: one },
    target: 'two chosen',
  },
  { name: 'the origin beats what is shown', ask: { originSessionId: 'one', shown: two }, target: 'one origin' },
  { name: 'the worktree beats activity', ask: {}, target: 'two worktree' },
  { name: 'activity decides among the others', ask: { worktreeId: 'x' }, target: 'one task' },
  { name: 'without a live one a session starts', ask: { options: [option('off', { live: false })] }, target: 'start' },
  { name: 'the shown one is taken at once', ask: { options: undefined, shown: one }, target: 'one shown' },
  {
    name: 'another one is waited for',
    ask: { options: undefined, shown: one, originSessionId: 'two' },
    target: 'finding',
  },
  { name: 'without a task there is none', ask: { taskId: '' }, target: 'no-conversation' },
])('where a quote goes: $name', ({ ask, target }) => {
  // `ask` comes last, so its keys replace the defaults. That includes `options: undefined`, which
  // takes the list away instead of falling back to the two sessions.
  const found = chooseQuoteTarget({ taskId: 't', worktreeId: 'w', options: [one, two], ...ask })
  expect(found.kind === 'session' ? `${found.option.id} ${found.via}` : found.kind).toBe(target)
})

test.each<{ name: string; session: Partial<SessionRecord>; live: boolean | undefined }>([
  { name: 'a conversation that Orvane watches', session: { external: true }, live: undefined },
  { name: 'a chat whose agent has ended', session: { state: 'disconnected' }, live: true },
  { name: 'a terminal that has ended', session: { strategy: 'terminal', state: 'errored' }, live: false },
  { name: 'an agent that is switched off', session: { state: 'idle', adapterId: 'off' }, live: false },
])('whether $name takes quotes: $live', ({ session, live }) => {
  const adapters = [{ id: 'off', name: 'Off', enabled: false, installed: true }] as never
  const record = { strategy: 'acp', adapterId: 'on', archived: false, lastActiveAt: '2026-01-01', ...session }
  // The `?.` lets a session for which there is no option at all read as undefined, which is
  // distinct from an option that isn't live.
  expect(quoteTargetOption(record as SessionRecord, adapters)?.live).toBe(live)
})

const item = (more: Partial<ReviewItem> = {}): ReviewItem => ({
  id: 'c1',
  taskId: 't',
  kind: 'comment',
  homeKey: 'r1',
  worktreeId: 'w1',
  root: '/repo',
  path: 'src/a.ts',
  side: 'additions',
  startLine: 10,
  endLine: 12,
  quoted: [],
  excerpt: null,
  baseRevision: null,
  scope: 'working',
  body: '',
  originSessionId: null,
  delivery: { state: 'unsent' },
  sends: [],
  replies: [],
  resolvedAt: null,
  resolvedBySessionId: null,
  repliesSeenAt: null,
  sending: false,
  sendingSessionId: null,
  createdAt: 0,
  updatedAt: 0,
  ...more,
})

// Revisions are cut to seven characters, equal start and end lines collapse to one number, and a
// root other than `/repo` makes the path absolute. Context on a file carries no id tag, unlike
// comments and context on a note. The search for a section in a prompt depends on this: without a
// tag it has to match the header's own words.
test.each([
  {
    more: { side: 'deletions', baseRevision: '0123456789' } as const,
    isCut: true,
    line: 'Comment on src/a.ts:10-12, removed lines, base 0123456, first 40 lines quoted [comment:c1]',
  },
  {
    more: { kind: 'context', endLine: 10, scope: { commit: 'abcdef0123' } } as const,
    line: 'Context from src/a.ts:10, at abcdef0',
  },
  { more: { root: '/docs' }, line: 'Comment on /docs/src/a.ts:10-12 [comment:c1]' },
  { more: { root: null, path: '/repo/b.ts' }, line: 'Comment on b.ts:10-12 [comment:c1]' },
  {
    more: { kind: 'context', note: { noteId: 'n', version: 2 } } as const,
    line: 'Context from note:n (version 2), lines 10-12 [context:c1]',
  },
])('a quote is headed "$line"', ({ more, isCut = false, line }) => {
  expect(quoteHeaderLine(item(more), '/repo', isCut)).toBe(line)
})

test.each(['Comment on a.ts:3', 'Reply to the comment on a.ts:3'])('the person reads "%s" without the id', (header) => {
  expect(withoutItemIds(`${header} [comment:c1]\n> Why?`)).toBe(`${header}\n> Why?`)
})

// The empty second quoted line becomes a bare `>`, because each quoted line is trimmed at its end.
// The context item has an empty body, so its section ends with the quote.
test('comments stand below the person’s words, and not twice when the prompt was taken back', () => {
  const comments = [
    item({ startLine: 3, endLine: 3, quoted: ['let sum = 0', ''], body: 'Never added up.' }),
    item({ id: 'c2', kind: 'context', quoted: ['return sum'] }),
  ]
  const { prompt, reviewItemIds } = buildReviewPrompt('Please fix this.', comments, '/repo')
  expect(prompt).toBe(
    [
      'Please fix this.',
      '',
      'Comment on src/a.ts:3 [comment:c1]',
      '> let sum = 0',
      '>',
      '',
      'Never added up.',
      '',
      'Context from src/a.ts:10-12',
      '> return sum',
    ].join('\n'),
  )
  // Building again from the finished prompt adds nothing: `c1` is recognised by its tag, and `c2`,
  // which has none, by its whole section. Both ids are still returned, because they list what the
  // prompt contains and not what was added.
  expect(buildReviewPrompt(prompt, comments, '/repo')).toEqual({ prompt, reviewItemIds })
  const { prompt: alone } = buildReviewPrompt('', comments, '/repo')
  // The sections stand at the end, between the person's words and a later addition, and at the
  // very start.
  const takenBack = [prompt, `${prompt}\n\nToday.`, `${alone}\n\nToday.`]
  // Moves the lines by 20, so 3 becomes 23 and 10-12 becomes 30-32, while the prompts keep the old
  // numbers. `c1` is still found by its tag, and `c2` because the search accepts any line number
  // or range in its header.
  const moved = comments.map((each) => ({ ...each, startLine: each.startLine + 20, endLine: each.endLine + 20 }))
  for (const now of [comments, moved]) {
    expect(takenBack.map((text) => withoutComments(text, now, '/repo'))).toEqual([
      'Please fix this.',
      'Please fix this.\n\nToday.',
      'Today.',
    ])
  }
})

/**
 * The line break in the body is there for the excerpt, which folds white space: `reply(9)` is
 * listed as "Reply at 9".
 */
const reply = (createdAt: number, more: Partial<ReviewReply> = {}): ReviewReply => ({
  author: 'agent',
  sessionId: 's',
  promptId: null,
  body: `Reply\nat ${createdAt}`,
  createdAt,
  ...more,
})

test('answers that the person hasn’t read are listed, the newest first', () => {
  // `read` drops out because a reply at 5 is not later than having looked at 5. `old` was never
  // looked at, and the person's own answer at 7 doesn't hide the agent's at 6. `other` was
  // answered by another session, and `context` is not a comment.
  const rows = agentReplyRows(
    [
      item({ id: 'read', replies: [reply(5)], repliesSeenAt: 5 }),
      item({ id: 'old', replies: [reply(6), reply(7, { author: 'user' })], resolvedAt: 9 }),
      item({ id: 'other', replies: [reply(8, { sessionId: 'x' })] }),
      item({ id: 'new', replies: [reply(9)], repliesSeenAt: 5 }),
      item({ id: 'context', kind: 'context', replies: [reply(9)] }),
    ],
    's',
  )
  expect(rows.map(({ itemId, resolved, replyExcerpt }) => [itemId, resolved, replyExcerpt])).toEqual([
    ['new', false, 'Reply at 9'],
    ['old', true, 'Reply at 6'],
  ])
  // No label function was passed, so the name is the last part of `src/a.ts`.
  expect(rows[0]!.file).toBe('a.ts')
})

test('holding and releasing nothing new keeps the same set', () => {
  const held = holdIds(new Set(), ['a'])
  // Identity matters because these sets are React state: setting the same set again doesn't cause
  // another render, and memos that depend on it stay valid.
  expect([holdIds(held, []), holdIds(held, ['a']), releaseIds(held, ['b'])].every((each) => each === held)).toBe(true)
  expect(releaseIds(held, ['a']).size).toBe(0)
})

describe('a reply that failed to be sent', () => {
  const input = { taskId: 't', itemId: 'c1', sessionId: 's', body: 'Done?', promptId: 'p' }
  // `isStored` decides whether the backend has the reply although the call was rejected. The list
  // is read after the send, so `sent` is set by the time its prompt id is needed.
  const send = (error: Error, isStored: boolean) => {
    let sent: ReviewReplyInput | undefined
    const client = {
      agent: {
        sendReviewReply(reply: ReviewReplyInput) {
          sent = reply
          return Promise.reject(error)
        },
      },
      // Somebody else's reply has arrived meanwhile.
      app: {
        listReviewItems: async () => [
          item({ replies: [reply(1), reply(2, { promptId: isStored ? sent!.promptId : 'x' })] }),
        ],
      },
    }
    // A new query client for each call keeps one case from reading the comments that another one
    // cached.
    return sendReviewReply({ client: client as never, queryClient: new QueryClient() }, input)
  }

  // The result and the message are separate: the last case counts as sent and still warns the
  // person. `sendReviewReply` itself shows a message only when it answers false, so that warning
  // comes from `hasArrivedAnyway`.
  test.each([
    { name: 'has arrived when only the answer was lost', error: new ConnectionLostError(), isStored: true, told: [] },
    {
      name: 'is missing when only others are there',
      error: new ConnectionLostError(),
      isStored: false,
      told: [`Unable to send the reply. ${new ConnectionLostError().message}`],
    },
    {
      name: 'waits for an agent that could not start',
      error: new Error('exited'),
      isStored: true,
      told: ['The agent was unable to start. It gets this when it starts.'],
    },
  ])('$name', async ({ error, isStored, told }) => {
    const titles: string[] = []
    const { error: tellError, warning } = toast
    // Both kinds of toast write to one list, so a case fails on an extra message of either kind.
    // `push` returns the new length, which serves as the toast's id.
    toast.error = toast.warning = ({ title }) => String(titles.push(title))
    expect(await send(error, isStored)).toBe(isStored)
    Object.assign(toast, { error: tellError, warning })
    expect(titles).toEqual(told)
  })
})
