/*
 * Follows the attention rules from single sessions up to the tray: what makes a task need the
 * person, which bucket it falls into, in which order the waiting places are visited, and what the
 * summary shows of them. The builders below make partial records and cast them, so each case names
 * only the fields that matter to it. Time is fixed by `now`, which the bucket cases receive
 * directly and the target cases through the model.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import {
  collectAttentionTargets,
  nextAttentionTarget,
  type AttentionModel,
  type AttentionScope,
} from './attention-targets.ts'
import type { AttentionTarget } from './needs-you.ts'
import { groupSessionBuckets } from './session-buckets.ts'
import { taskAttention } from './task-attention.ts'
import { dashboardTaskBucket } from './task-rows.ts'
import { buildTraySummary, emptyTraySummary, traySummariesEqual, trayRowWords } from './tray-summary.ts'

const now = Date.parse('2026-05-02T00:00:00Z')
const taskOf = (id: string, members: object = {}) =>
  ({ id, name: id, status: 'active', hold: null, updatedAt: '2026-05-01', worktreeEntries: [], ...members }) as never
/**
 * The id doubles as `createdAt`, and sessions are sorted by that as text, so ids in alphabetical
 * order stand for sessions from oldest to newest.
 */
const sessionOf = (id: string, state: string, members: object = {}) =>
  ({ id, state, label: id, archived: false, createdAt: id, lastActiveAt: '2026-05-01', ...members }) as SessionRecord

/**
 * Each entry maps a task id to its task fields, followed by that task's sessions. `more` is spread
 * last and can replace any default, such as the empty `looseSessions`.
 */
function modelOf(tasks: Record<string, [task: object, ...sessions: SessionRecord[]]>, more: object = {}) {
  const entries = Object.entries(tasks)
  return {
    tasks: entries.map(([id, [task]]) => taskOf(id, task) as TaskSummary),
    sessionsByTaskId: new Map(entries.map(([id, [, ...sessions]]) => [id, sessions])),
    repos: [],
    lastObservedStages: new Map(),
    explicitStages: new Map(),
    looseSessions: [],
    blockedTerminals: [],
    now,
    ...more,
  } satisfies AttentionModel as AttentionModel
}

const errored = (id: string, members: object = {}) => sessionOf(id, 'errored', members)
const retried = errored('r', { turnRetry: {} })
const gone = errored('g', { lastError: { code: 'process_gone' } })
/**
 * A session that was cut off while in `lastState`. It starts out unseen, because a look at it is
 * enough to end the need, as one case below shows.
 */
const cutOff = (lastState: string) => sessionOf('c', 'disconnected', { lastState, unseen: true })
const waitsForReset = { limitOutcome: { kind: 'waiting' } } as object
const asksAtLimit = { limitOutcome: { kind: 'ask' } } as object
const notices = [{ kind: 'changes-requested' }, { kind: 'woke', detail: 'merged', linkUrl: 'https://x/pull/7' }]

// Null means that the task leaves the person alone. Order in the list doesn't decide: a failed
// turn wins over a stop that stands before it, and failing checks win over both notices. A retry
// on its way silences even failing checks.
test.each<[string, object, SessionRecord[], string | null]>([
  ['on hold', { status: 'on-hold' }, [errored('e')], null],
  ['a stop, and then a failed turn', {}, [gone, errored('e')], 'turn-failed'],
  ['a limit that asks', {}, [errored('e', asksAtLimit)], 'usage-limit'],
  ['a limit that is being decided', {}, [errored('e', { limitOutcome: { kind: 'deciding' } })], null],
  ['a retry on its way', { ciFailing: true }, [retried], null],
  ['a stop', {}, [gone], 'agent-stopped'],
  ['work that ended with the machine', {}, [cutOff('running')], 'agent-stopped'],
  ['such work that somebody has looked at', {}, [{ ...cutOff('running'), unseen: undefined }], null],
  ['such work that goes on at a reset', {}, [{ ...cutOff('running'), ...waitsForReset }], null],
  ['a limit from before that', {}, [{ ...cutOff('errored'), ...asksAtLimit }], 'usage-limit'],
  ['a reply from before that', {}, [cutOff('unread')], null],
  ['failing checks', { ciFailing: true, notices }, [sessionOf('s', 'idle')], 'ci-failing'],
  ['a sign-in', { notices: [{ kind: 'awaits-sign-in' }] }, [sessionOf('s', 'running')], 'sign-in'],
  ['two notices', { notices }, [], 'changes-requested'],
  ['a wake', { notices: notices.slice(1) }, [], 'woke'],
])('%s makes a task need the person as it should', (_name, task, sessions, expected) => {
  expect(taskAttention({ task: taskOf('t', task), sessions })).toBe(expected)
})

/**
 * Exactly 24 hours before `now`, which still counts as `recent`; one millisecond earlier is
 * `earlier`, and so is an empty stamp.
 */
const yesterday = '2026-05-01T00:00:00.000Z'
// Several rows fit more than one bucket and show which wins: a running session beats an unread one
// and a star, a sign-in beats a launch, and `done` beats a star. A status of `on-hold` with a null
// `hold` doesn't hide an unread session.
test.each<[string, object, object]>([
  ['archived', { status: 'archived' }, { sessions: [sessionOf('s', 'waiting')] }],
  ['on-hold', { status: 'on-hold', hold: { kind: 'on-hold' } }, { sessions: [sessionOf('s', 'waiting')] }],
  ['unread', { status: 'on-hold' }, { sessions: [sessionOf('s', 'idle', { unseen: true })] }],
  ['running', { starred: true }, { sessions: [sessionOf('s', 'running'), sessionOf('u', 'unread')] }],
  ['running', { hasLaunchSession: true }, {}],
  ['needs-attention', { hasLaunchSession: true, notices: [{ kind: 'awaits-sign-in' }] }, {}],
  ['done', { starred: true }, { stage: 'done' }],
  ['important', { starred: true }, {}],
  ['not-started', { notStarted: true }, {}],
  ['recent', { notStarted: true }, { stage: 'review' }],
  ['earlier', {}, { lastActivityAt: '2026-04-30T23:59:59.999Z' }],
  ['earlier', {}, { lastActivityAt: '' }],
])('a task is %s', (bucket, task, row) => {
  const source = { sessions: [], stage: 'exploration', lastActivityAt: yesterday, ...row } as const
  expect(dashboardTaskBucket({ task: taskOf('t', task), ...source }, now)).toBe(bucket)
})

test('what asks comes before what is unread, and every place comes once', () => {
  const model = modelOf(
    {
      asks: [{}, sessionOf('a1', 'idle', { unseen: true }), errored('a2'), sessionOf('a3', 'waiting')],
      checks: [{ ciFailing: true, updatedAt: '2026-05-02' }],
      read: [{}, sessionOf('r1', 'unread')],
      shell: [{}],
      works: [{}, sessionOf('w1', 'running')],
    },
    {
      blockedTerminals: [{ id: 'term', taskId: 'shell' }],
      looseSessions: [sessionOf('loose', 'waiting', { lastActiveAt: '2026-01-01' }), sessionOf('calm', 'idle')],
    },
  )
  // Names a target by its most specific id. `checks` appears under its task id, since failing
  // checks belong to no session or terminal.
  const listed = (scope: AttentionScope) =>
    collectAttentionTargets(model, scope).map(({ taskId, sessionId, terminalId }) => sessionId ?? terminalId ?? taskId)
  // `checks` leads with its later `updatedAt`, and `loose` is last with the oldest stamp. Within
  // `asks`, `a3` wants an answer and so precedes the older but merely failed `a2`.
  expect(listed('attention')).toEqual(['checks', 'a3', 'a2', 'term', 'loose'])
  expect(listed('unread')).toEqual(['r1'])
  // The unread `a1` is missing from the `unread` scope because its task already asks for
  // something. Here it follows everything that asks, yet still precedes `r1`, whose task is only
  // unread.
  expect(listed('needs-you')).toEqual(['checks', 'a3', 'a2', 'term', 'loose', 'a1', 'r1'])
})

const [a, b, c, d] = ['A', 'B', 'C', 'D'].map((taskId) => ({ taskId, reason: 'answer' }) satisfies AttentionTarget)
// When the last target is gone, the search goes through the old order from just behind it and
// wraps. With `c` gone from a, b, c, the walk is a, b; of these only `b` still waits, so it wins,
// and `d` is not considered.
test.each<[string, (typeof a)[], object, string | undefined, typeof a]>([
  ['the first press goes to the first place', [a, b], {}, undefined, a],
  ['the next one goes on', [a, b, c], { target: b }, 'B', c],
  ['after the last comes the first', [a, b, c], { target: c }, 'C', a],
  ['a place that was answered is stepped over', [a, c], { target: b }, 'B', c],
  ['the old order is walked around', [b, d], { target: c }, 'C', b],
  ['another task on screen begins anew', [a, b, c], { target: a }, 'X', a],
  ['nothing on screen, as before the jump, goes on', [a, b, c], { target: a, fromPlace: undefined }, undefined, b],
  ['another scope begins anew', [a, b], { target: a, scope: 'unread' }, 'A', a],
  ['nothing waits', [], { target: a }, 'A', undefined],
])('%s', (_name, targets, jump, currentPlace, expected) => {
  // A row without a `target` stands for no earlier jump. `O` is a place that no row shows, so only
  // a row that sets `fromPlace` itself can go on from there.
  const last = 'target' in jump && ({ order: [a, b, c], scope: 'attention', fromPlace: 'O', ...jump } as never)
  expect(nextAttentionTarget(targets as never, { scope: 'attention', currentPlace, last: last || undefined })).toBe(
    expected,
  )
})

test('a summary counts tasks, and keeps a row for what is unread', () => {
  const ids = Array.from({ length: 48 }, (_, index) => `t${index}`)
  const { tasks, sessionsByTaskId } = modelOf(Object.fromEntries(ids.map((id) => [id, [{ name: ' ' }]])))
  // Each task has two targets, and the first one speaks for it: three tasks count as unread and 45
  // as failed, and the later `answer` doesn't make the summary more urgent.
  const targets = ids.flatMap((taskId, index): AttentionTarget[] => [
    { taskId, reason: index < 3 ? 'unread' : 'failed' },
    { taskId, reason: 'answer' },
  ])
  const source = { tasks, sessionsByTaskId, looseSessions: [] }
  const summary = buildTraySummary({ ...source, targets }, t)
  expect(summary).toMatchObject({ count: 48, attention: 45, urgent: 'failed', working: 0 })
  // The 45 failed tasks alone would fill all 40 rows, yet the last row goes to the unread `t0`.
  // Its blank name is replaced by a title.
  expect([summary.rows.length, summary.rows.at(-2)!.reason, summary.rows.at(-1)]).toEqual([
    40,
    'failed',
    { taskId: 't0', reason: 'unread', title: 'Untitled task', word: 'New reply', detail: '' },
  ])
  // A target whose task isn't among the tasks is still counted, but gets no row.
  const missing = buildTraySummary({ ...source, targets: [{ taskId: 'gone', reason: 'answer' }] }, t)
  expect(missing).toMatchObject({ count: 1, attention: 1, rows: [] })
  // Compared by identity: with nothing to tell, the shared empty summary itself comes back.
  expect(buildTraySummary({ ...source, targets: [] }, t)).toBe(emptyTraySummary)
  const looseSessions = [sessionOf('own', 'running'), sessionOf('outside', 'running', { external: true })]
  expect(buildTraySummary({ ...source, looseSessions, targets: [] }, t).working).toBe(1)
  const [first, ...rest] = summary.rows
  // The copied array shows that rows are compared by content, not by reference.
  expect(traySummariesEqual(summary, { ...summary, rows: [...summary.rows] })).toBe(true)
  expect(traySummariesEqual(summary, { ...summary, rows: [{ ...first!, detail: 'x' }, ...rest] })).toBe(false)
})

test('a row says what woke its task, or what failed', () => {
  const words = (reason: 'failed' | 'answer', task: object, ...sessions: SessionRecord[]) =>
    trayRowWords(reason, taskOf('t', task), sessions, t)
  // The number in the sentence comes from the end of the notice's link, `/pull/7`.
  expect(words('answer', { notices: notices.slice(1) })).toEqual({ word: 'Merged', detail: '#7 was merged.' })
  expect(words('answer', { notices })).toMatchObject({ word: 'Changes requested' })
  expect(words('answer', {})).toEqual({ word: 'Waits for you', detail: '' })
  expect(words('failed', {}, gone)).toEqual({ word: 'Failed', detail: 'The agent stopped by itself.' })
})

test('sessions outside of Orvane count only in a task', () => {
  const external = { external: true }
  const records = [
    sessionOf('out', 'waiting', external),
    sessionOf('in', 'waiting', { ...external, taskId: 't' }),
    sessionOf('asks', 'running', { awaitingApproval: 'normal' }),
    sessionOf('old', 'errored', { archived: true }),
    retried,
  ]
  // `asks` is running, but its open approval makes it blocked. The retried session has errored,
  // yet counts as working because another turn is on its way; the archived one is dropped.
  expect(groupSessionBuckets(records)).toEqual({ blocked: ['in', 'asks'], failed: [], unread: [], working: ['r'] })
})
