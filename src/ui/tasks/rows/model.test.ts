/*
 * Checks the pure rules behind a task's row: the order of its reasons, the sentences for a hold,
 * the review state of a pull request, the naming of an agent and the sorting of rows. Most cases
 * are tables that pair an input with the expected result. The objects hold only the members that a
 * rule needs and are cast to the full type, so a rule that starts to read another member needs it
 * added here.
 */
import { expect, test } from 'vitest'
import type { TaskRow } from '#common/attention/task-rows.ts'
import type { ProviderPullRequest } from '#common/providers/rows.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import type { SessionWait } from '#ui/session/view/status/attention.ts'
import { attentionReasons, holdUntilText } from './attention-reasons.ts'
import { pullRequestReviewState } from '#ui/work/items/review-state.ts'
import { describeSessionAgent } from '#ui/work/agents/session-agent.ts'
import { taskRowComparator } from './task-order.ts'

/**
 * The options of a task with nothing to say. Each case spreads them and changes just what it is
 * about.
 */
const calm = { terminalBlocked: false, anyUnread: false, signal: null }
const waits = (reason: string) => ({ waiting: true, since: 1, reason }) as SessionWait
// In the second case the session's wait is unread, so the blocked terminal leads, the state `busy`
// follows and unread closes the list. The third has the terminal from both sources and expects it
// once.
test.each([
  [waits('question'), [], { ...calm, anyUnread: true }, ['wait question', 'wait unread']],
  [waits('unread'), ['busy'], { ...calm, terminalBlocked: true }, ['wait terminal', 'attention', 'wait unread']],
  [waits('terminal'), [], { ...calm, terminalBlocked: true }, ['wait terminal']],
  [{ waiting: false }, ['changes-requested'], { ...calm, signal: 'changes-requested' }, ['signal']],
  [{ waiting: false }, [], { ...calm, signal: 'turn-failed', retryWait: { label: '', tip: '' } }, ['retry-wait']],
  [{ waiting: false }, [], { ...calm, signal: 'woke', woke: { reason: 'time', url: '' } }, ['woke']],
] as const)('the reasons of a row come in their order (%#)', (wait, states, options, expected) => {
  const reasons = attentionReasons(wait as SessionWait, states, options)
  // A wait is written with its reason, since the kind alone could not tell a question from an
  // unread message.
  expect(reasons.map((each) => (each.kind === 'wait' ? `wait ${each.reason.reason}` : each.kind))).toEqual(expected)
})

// The second case has no address and so gets the sentence about any pull request. The last names a
// task that the map lacks, which leads to the fallback "another task".
test.each<[WakeCondition, string]>([
  [{ on: 'ci', prUrl: 'https://x/7' }, 'On hold until the checks of #7 finish.'],
  [{ on: 'pr-closed', anyPr: true }, 'On hold until one of its pull requests is merged or closed.'],
  [{ on: 'task-done', taskId: 't' }, 'On hold until the task Door is done.'],
  [{ on: 'task-done', taskId: 'gone' }, 'On hold until the task another task is done.'],
])('%j reads as a sentence', (wake, sentence) => {
  // The spaces around the name show that it is trimmed before it goes into the sentence.
  const context = {
    pullRequestLabels: new Map([['https://x/7', '#7']]),
    tasksById: new Map([['t', { name: ' Door ' }]]),
    now: 0,
  }
  expect(holdUntilText(wake, context, t).sentence).toBe(sentence)
})

// A review counts only if it was made on the head commit. Requested changes on `old` give null,
// and a comment on `old` leaves an approved pull request ready to merge. A draft with a comment on
// its head stays at `comments` although it is approved.
test.each<[object, string | null]>([
  [{ reviewDecision: 'changes_requested', changesRequestedCommitOids: ['head'] }, 'changes-requested'],
  [{ reviewDecision: 'changes_requested', changesRequestedCommitOids: ['old'] }, null],
  [{ mergeability: 'conflicts' }, 'merge-blocked'],
  [{ commentOnlyReviewCommitOids: ['head'], reviewDecision: 'approved', draft: true }, 'comments'],
  [{ commentOnlyReviewCommitOids: ['head'], reviewDecision: 'approved' }, 'approved-with-comments'],
  [{ commentOnlyReviewCommitOids: ['old'], reviewDecision: 'approved' }, 'ready-to-merge'],
  [{ reviewDecision: 'approved', mergeability: 'blocked-by-policy' }, null],
])('a pull request with %j is %s', (members, expected) => {
  // The members of a case come last, so they can override the defaults, as `draft: true` does.
  const pullRequest = { state: 'open', draft: false, headSha: 'head', ...members } as ProviderPullRequest
  expect(pullRequestReviewState(pullRequest)).toBe(expected)
})

test('an agent is named with its account, and numbered only among several', () => {
  // The id serves as the label unless `more` gives another one.
  const accountOf = (id: string, more = {}) => ({
    id,
    baseAdapterId: 'a',
    isCli: false,
    label: id,
    login: null,
    ...more,
  })
  const cli = accountOf('own', { isCli: true, color: 'red', label: '' })
  // The blank adapter name makes the harness name fall back to the adapter's id, `a`. The null
  // account goes with the CLI's own one.
  const session = { adapterId: 'a', adapterName: ' ', accountId: null as string | null }
  expect(describeSessionAgent(session, [cli])).toEqual({ provider: 'a', harnessName: 'a', accountCount: 1 })
  const work = { ...session, accountId: 'work' }
  // The account is second in the list, and the ordinal counts from one, so it is 2.
  expect(describeSessionAgent(work, [cli, accountOf('work', { color: 'blue' })])).toMatchObject({
    accountLabel: 'work',
    accountColor: 'blue',
    accountOrdinal: 2,
  })
  // An account can be called missing only against a list. Without a list the member must not be
  // there at all.
  expect(describeSessionAgent(work, [cli])).toHaveProperty('accountMissing', true)
  expect(describeSessionAgent(work)).not.toHaveProperty('accountMissing')
})

test('rows are sorted by what the person chose', () => {
  // One stamp serves as both the sort stamp and the creation time, so these cases do not tell the
  // two apart.
  const rowOf = (id: string, sortStamp: string, bucket: string, task: object = {}) =>
    ({ id, sortStamp, bucket, task: { name: id, createdAt: sortStamp, ...task } }) as TaskRow
  const rows = [
    rowOf('c', '3', 'earlier'),
    rowOf('a', '1', 'unread', { name: 'z' }),
    rowOf('b', '2', 'needs-attention'),
  ]
  // `toSorted` copies, so each mode starts from the same order. In the manual positions `b` has
  // `a` and `a` has `b`, while `c` has none.
  const sorted = (['smart', 'updated', 'name', 'manual'] as const).map((mode) =>
    rows
      .toSorted(taskRowComparator(mode, { a: 'b', b: 'a' }))
      .map(({ id }) => id)
      .join(''),
  )
  // Smart order goes by bucket: needs attention, unread, earlier. Updated puts the highest stamp
  // first, 3, 2, 1. By name, row `a` comes last because it is called `z`. In manual order the row
  // without a position leads, then `b` before `a`.
  expect(sorted).toEqual(['bac', 'cba', 'bca', 'cba'])
})
