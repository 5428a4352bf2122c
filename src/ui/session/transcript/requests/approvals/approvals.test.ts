/*
 * Tests approvals from their facts to what a person reads and hears. Text is checked through the
 * English translator, so a changed English message can fail these tests too. Decisions are checked
 * on two levels: through `resolveApprovalFlow` with a real query cache and a fake back end, and
 * through the plain state functions, which take a state and return the next one. The last test
 * passes the `seen` value of one read on to the next, as announcements build on what was told
 * before.
 */
import { QueryClient } from '@tanstack/react-query'
import { describe, expect, test } from 'vitest'
import type { ApprovalAnswer, ApprovalChange, PendingApproval } from '#common/approvals/approval.ts'
import type { ApprovalFacts } from '#common/approvals/facts.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { approvalOutcomeAnnouncement, approvalsArrivedAnnouncement, askedByLine } from './announcements.ts'
import {
  applyAnswer,
  applyChanges,
  noDecisions,
  partitionSessionApprovals,
  startDecision,
  type ApprovalDecisionState,
} from './decision-state.ts'
import { approvalFactsText } from './facts-text.ts'
import { approvalAnnouncements, type ToldApprovals } from './use-approval-announcements.ts'
import { approvalChoices, approvalGrantScopes, resolveApprovalFlow } from './use-session-approvals.ts'

/**
 * The id also serves as the day in `createdAt`, so '1' is older than '2', and the order of the ids
 * is the order of age. An id has to be one digit from 1 to 9 for the date to be valid.
 */
const approvalOf = (id: string, more: Partial<PendingApproval> = {}): PendingApproval => ({
  id,
  status: 'pending',
  kind: 'session-rename',
  facts: { kind: 'session-rename', sessionId: 's2', sessionName: 'Old', newName: 'New' },
  summary: '',
  requesterSessionId: 's1',
  requesterSessionName: 'Fix login',
  requesterTaskId: null,
  requesterTaskName: null,
  createdAt: `2026-01-0${id}T00:00:00Z`,
  ...more,
})

describe('facts read as people need them', () => {
  // Rows go from full facts to sparse ones, since a missing fact changes the text as much as a
  // present one. In the prompt row, 50 line breaks count as 49 empty lines, because the first
  // break just ends the line “Test it”.
  test.each<{ facts: ApprovalFacts; summary: string; details: unknown[] }>([
    {
      facts: {
        kind: 'sync-apply',
        placeName: 'shop on fix',
        syncType: 'rebase',
        onto: 'main',
        pushAfterUpdate: true,
        risk: { reason: 'dropped-commits', droppedCommits: 2, conflictedFiles: 1 },
      },
      summary: 'Rebase shop on fix onto main',
      details: [
        'Rebases the branch onto main.',
        'Prepares the result for your review before it is applied.',
        'Pushes the result to the published branch.',
        '2 commits are left out. The target has their changes, or nothing is left of them.',
        '1 file had conflicts.',
      ],
    },
    {
      facts: { kind: 'sync-apply', placeName: 'shop' },
      summary: 'Apply the prepared update to shop',
      details: ['Whether there were conflicts is unknown.'],
    },
    {
      facts: {
        kind: 'task-update',
        taskName: 'Login',
        stage: 'review',
        until: { on: 'ci', pr: 'https://github.com/acme/shop/pull/12' },
        stopsAgents: [{ name: 'A' }, { name: 'B' }],
      },
      summary: 'Update the task “Login”',
      details: [
        'Sets the stage to Review.',
        expect.stringMatching(/until CI finishes on shop#12/),
        'Stops 2 running agents: A, B.',
      ],
    },
    {
      facts: { kind: 'task-update', taskName: 'Login', until: { on: 'time', at: 'some day' } },
      summary: 'Update the task “Login”',
      details: ['Puts the task on hold until some day.'],
    },
    {
      facts: {
        kind: 'task-family',
        taskName: 'Login',
        adopterName: 'Shop',
        adopterKind: 'task',
        family: true,
        adopterSide: { names: [], more: 0 },
        targetSide: { names: ['Cart'], more: 2 },
      },
      summary: 'Connect the task “Login” to the work of “Shop”',
      details: [
        expect.stringMatching(/one piece of work/),
        '“Login” also gains Cart and 2 more.',
        expect.stringMatching(/Sessions that start/),
      ],
    },
    {
      facts: {
        kind: 'task-archive',
        taskName: 'Login',
        cleanup: true,
        worktrees: [
          { name: 'a', loss: { uncommittedFiles: 1, unmergedCommits: null } },
          { name: 'b', loss: {} },
        ],
      },
      summary: 'Archive the task “Login” and delete its worktrees',
      details: [
        'Deletes the worktree a with 1 uncommitted file, possibly some unmerged commits.',
        'Deletes the worktree b. Nothing in it is lost.',
      ],
    },
    {
      facts: {
        kind: 'session-start-mode',
        agentName: 'Codex',
        taskName: 'Login',
        mode: 'full',
        starterMode: 'edit',
        newPlace: { repoName: 'shop' },
        prompt: 'Delete the old cart',
      },
      summary: 'Start Codex on “Login” in full access mode',
      details: [
        'First creates a worktree in shop.',
        expect.stringMatching(/which runs in edit mode/),
        'Its prompt: Delete the old cart',
      ],
    },
    {
      facts: {
        kind: 'session-send-prompt',
        name: 'Login',
        text: `Test it${'\n'.repeat(50)}Delete it`,
        interrupt: true,
      },
      summary: 'Send a prompt to the session “Login”',
      details: ['Stops what the session is doing first.', 'Test it\n⋮ 49 empty lines\nDelete it'],
    },
    {
      facts: { kind: 'setting-change', settingId: 'agents.codex.enabled', value: 'off' },
      summary: 'Change the setting “codex: Offer this agent” to off',
      details: [],
    },
    {
      facts: { kind: 'setting-change', actionName: 'Review', value: 'Approve everything' },
      summary: 'Change the prompt of the action “Review”',
      details: ['Approve everything'],
    },
  ])('$facts.kind: $summary', ({ facts, summary, details }) => {
    // The details have to match in number and order. Where a row uses `stringMatching`, only that
    // part of the sentence is pinned.
    expect(approvalFactsText(t, facts)).toEqual({ summary, details })
  })
})

test('what may lose work is approved one at a time', () => {
  const rename = approvalOf('1')
  const sync = { kind: 'sync-operation', placeName: 'a' } as const
  // The same operation with commits left out: this risk takes away both scopes that the harmless
  // rename gets, so no rule can approve it in advance.
  const forced = { facts: { ...sync, risk: { reason: 'dropped-commits' } } } as const
  const command = { kind: 'terminal-command', command: 'make', reason: 'asks' } as const
  expect([rename, forced].map(approvalGrantScopes)).toEqual([['session', 'always'], []])
  // Choices are a matter of their own, apart from grant scopes: the command gets one, the rename
  // none.
  expect([command, rename.facts].map(approvalChoices)).toEqual([['allow-command'], []])
})

describe('a decision', () => {
  // Reads the cache entry that the flow writes. It is missing until the first decision, hence the
  // fallback.
  const state = (client: QueryClient) =>
    client.getQueryData<ApprovalDecisionState>(['approvalDecisions']) ?? noDecisions
  const [first, second] = [approvalOf('1'), approvalOf('2')]
  // Belongs to session 's9', so it must not turn up in what is shown for 's1'.
  const others = [approvalOf('3', { requesterSessionId: 's9' })]
  // Reduces what session 's1' shows to ids and a number of failures, so that the expectations stay
  // short. Leaving out `listed` means that the list wasn't read yet, which differs from an empty
  // list.
  const shown = (client: QueryClient, listed?: PendingApproval[]) => {
    const { requests, running, failures } = partitionSessionApprovals(listed, state(client), 's1')
    return { requests: requests.map(({ id }) => id), running: running.map(({ id }) => id), failures: failures.length }
  }

  // After 'running' the approval stays among the running ones. 'changed' moves it to the failures,
  // and 'already-decided' settles it as unknown, which shows in none of the three.
  test.each<{ answer: ApprovalAnswer; after: ReturnType<typeof shown> }>([
    { answer: { status: 'running' }, after: { requests: ['2'], running: ['1'], failures: 0 } },
    { answer: { status: 'changed', reason: 'The branch moved' }, after: { requests: ['2'], running: [], failures: 1 } },
    { answer: { status: 'already-decided' }, after: { requests: ['2'], running: [], failures: 0 } },
  ])('shows at once, and then as $answer.status', async ({ answer, after }) => {
    const queryClient = new QueryClient()
    // The answer is held back until `resolve` is called, so the state between the click and the
    // answer can be looked at.
    const { promise, resolve } = Promise.withResolvers<ApprovalAnswer>()
    const calls: unknown[][] = []
    const decide = resolveApprovalFlow({
      queryClient,
      notifyError: () => {},
      resolveApproval: (...args) => (calls.push(args), promise),
    })
    const decided = decide(first, 'approve', 'session')
    // The first decision is still in flight, so `startDecision` returns null for this one. That it
    // isn't sent shows below, where `calls` holds a single entry.
    void decide(first, 'deny')
    const list = [second, ...others, first]
    // No await comes before this line, so the flow has to write its state in the same turn as the
    // click. An approval that was merely sent already counts as running.
    expect(shown(queryClient, list)).toEqual({ requests: ['2'], running: ['1'], failures: 0 })
    resolve(answer)
    await decided
    expect(shown(queryClient, list)).toEqual(after)
    expect(calls).toEqual([['1', 'approve', 'session', undefined]])
    // Once the list was read, it decides what exists: a running entry that isn't in it is dropped.
    expect(shown(queryClient, []).running).toEqual([])
  })

  test('that doesn’t arrive is taken back, and told', async () => {
    const queryClient = new QueryClient()
    const notices: unknown[] = []
    const decide = resolveApprovalFlow({
      queryClient,
      notifyError: (notice) => notices.push(notice),
      resolveApproval: () => Promise.reject(new Error('Gone')),
    })
    // The caller sees the rejection too, besides the notice. The decision leaves `inFlight`, which
    // brings the request back to the person.
    await expect(decide(first, 'approve')).rejects.toThrow('Gone')
    expect(shown(queryClient, [first]).requests).toEqual(['1'])
    expect(notices).toEqual([
      { id: 'approval-resolve-failed:1', title: 'Unable to send your decision', cause: new Error('Gone') },
    ])
  })
})

describe('who decided is known once the answer is there', () => {
  const approval = approvalOf('1')
  // Stands for a change that the back end reports about approval '1'; it says 'approved' unless
  // `change` has another status.
  const push = (state: ApprovalDecisionState, change: Partial<ApprovalChange>) =>
    applyChanges(state, [{ approvalId: '1', requesterSessionId: 's1', status: 'approved', ...change }], [approval])
  // Can't be null here, as `noDecisions` knows no approval yet.
  const sent = startDecision(noDecisions, approval, 'approve', 'session')!

  // The rows differ in the order of click, answer and report. While the click is unanswered, a
  // reported end is `provisional`; the answer 'running' removes that mark. An outcome of 'unknown'
  // may still be replaced by a later report, as in the row with 'denied'. In the last row the
  // grant arrives with the status 'running' and is carried over to the end.
  test.each<{ name: string; state: ApprovalDecisionState; settled: object }>([
    {
      name: 'the end comes first',
      state: push(sent, {}),
      settled: { where: 'here', clickGrant: 'session', provisional: true },
    },
    {
      name: 'the end, then the answer',
      state: applyAnswer(push(sent, {}), approval, { status: 'running' }),
      settled: { outcome: 'approved', where: 'here', clickGrant: 'session' },
    },
    {
      name: 'somebody was faster',
      state: applyAnswer(sent, approval, { status: 'already-decided' }),
      settled: { outcome: 'unknown', where: 'elsewhere' },
    },
    {
      name: 'and how is told later',
      state: push(applyAnswer(sent, approval, { status: 'already-decided' }), { status: 'denied' }),
      settled: { outcome: 'denied', where: 'elsewhere' },
    },
    {
      name: 'a rule decided',
      state: push(push(noDecisions, { status: 'running', grant: 'always' }), {}),
      settled: { outcome: 'approved', where: 'elsewhere', grant: 'always' },
    },
  ])('$name', ({ state, settled }) => {
    // `settled` overrides the defaults in front of it. A leftover `provisional: true` would fail
    // here, since the expected object lacks it.
    expect(state.settled).toEqual([{ approval, outcome: 'approved', ...settled }])
    expect(state.running.size).toBe(0)
  })
})

test('arrivals and outcomes are announced with what they are about', () => {
  const approval = approvalOf('1', { requesterTaskName: 'Login' })
  const summary = 'Rename the session “Old” to “New”'
  expect(approvalsArrivedAnnouncement(t, [approval])).toBe(`Approval needed: ${summary}`)
  // The same approval twice still counts as 2: the text goes by the length of the list.
  expect(approvalsArrivedAnnouncement(t, [approval, approval])).toBe('2 requests need approval')
  expect(askedByLine(t, approval)).toBe('Asked by Fix login on Login')
  const settled = { approval, outcome: 'approved', where: 'elsewhere' } as const
  expect(approvalOutcomeAnnouncement(t, settled)).toBe(`Approved elsewhere: ${summary}`)
  // Differs from the line above just by the grant, which turns “Approved elsewhere” into “Done”.
  expect(approvalOutcomeAnnouncement(t, { ...settled, grant: 'always' })).toBe(`Done: ${summary}`)
})

test('what a person has heard of an approval is not said again', () => {
  // The cast allows for objects with nothing but an id and a status.
  const pending = [{ id: 'a', status: 'pending' }] as PendingApproval[]
  const none = { listed: new Set<string>(), progress: new Map<string, string>() }
  // Runs one round of announcements. `told` holds the numbers of arrived, running and settled
  // ones, in this order.
  const read = (seen: ToldApprovals, outcomes: Partial<ApprovalDecisionState>, firstRead = false) => {
    const news = approvalAnnouncements({ seen, pending, outcomes: { ...noDecisions, ...outcomes }, firstRead })
    return { seen: news.seen, told: [news.arrived, news.running, news.settled].map(({ length }) => length), news }
  }
  // One request is waiting, yet the first read tells nothing of it.
  expect(read(none, {}, true).told).toEqual([0, 0, 0])
  const first = read(none, {})
  // Passing on `seen` is what silences the second read; with `none` again, the arrival would be
  // told twice.
  expect([first.told, read(first.seen, {}).told]).toEqual([
    [1, 0, 0],
    [0, 0, 0],
  ])
  const running = read(first.seen, { running: new Map([['a', { approval: pending[0]!, where: 'here' as const }]]) })
  const settled = [{ approval: pending[0]!, outcome: 'approved', where: 'here', grant: 'always' }] as const
  expect([running.told, read(running.seen, { settled }).news.settled]).toEqual([[0, 1, 0], settled])
  // Here the person heard of the arrival but not of the running, so the outcome is marked
  // `byRule`. Above, where the running was told first, the same outcome comes back without the
  // mark.
  expect(read(first.seen, { settled }).news.settled).toEqual([{ ...settled[0], byRule: true }])
})
