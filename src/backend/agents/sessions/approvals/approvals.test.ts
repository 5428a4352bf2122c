/*
 * Tests the approval queue on a test database with a working inbox, where only the executor and
 * the journal are mocks, and then the wording of the summaries. One helper builds this setup for
 * each test that needs a queue. The tests file a request, answer it, and wait until its stored
 * status is final, because an approval is answered with "running" before its action has ended.
 * They then compare the stored request, the inbox of the session that asked, and the recorded
 * status changes. Restarts are played by disposing the queue and opening another on the same
 * database.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { ApprovalKind } from '#common/approvals/approval.ts'
import type { ApprovalFacts } from '#common/approvals/facts.ts'
import { createInboxService } from '#backend/agents/sessions/inbox/inbox-service.ts'
import { createUnattendedQueue } from '#backend/agents/unattended/unattended-queue.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import type { ApprovalExecutor } from './approval-executor.ts'
import { createApprovalQueue, type NewApproval } from './approval-queue.ts'
import { describeLostWork, summarizeApproval } from './approval-summary.ts'

/**
 * Sets up a queue with two known sessions, "s" and "other", and an executor for renames that
 * succeeds unless a test changes it. What it returns shares one database and one event emitter, so
 * a second queue from open() sees what the first one stored, and its events land in the same list
 * of changes.
 */
function openQueue() {
  const fixture = openTestDatabase()
  const { database: db } = fixture
  fixture.addSessions('s', 'other')
  const { logger, lines } = createRecordingLogger()
  const events = new BackendEventEmitter({ logger })
  // Holds a line for each status change in order, with the grant behind it if there was one:
  // "pending", or "approved by session".
  const changes: string[] = []
  events.on('approvals-changed', (event) => {
    for (const change of event.changes) {
      changes.push([change.status, change.grant].filter(Boolean).join(' by '))
    }
  })
  const unattended = createUnattendedQueue({ background: new AbortController().signal })
  const inboxes = createInboxService({ database: db, events, logger, started: Promise.resolve(), unattended })
  const journal = { record: vi.fn<() => void>() }
  // Can be called again to play a restart. Tests that dispose a queue themselves have it disposed
  // once more at the end, so dispose has to bear a second call.
  const open = () => {
    const background = new AbortController().signal
    const opened = createApprovalQueue({ db, events, logger, inbox: inboxes.inbox, journal, background })
    onTestFinished(() => opened.dispose())
    return opened
  }
  // Vitest runs these hooks in reverse order. This one is registered before the first queue opens,
  // so the queues are disposed while the inbox and the database are still there.
  onTestFinished(() => {
    inboxes.dispose()
    fixture[Symbol.dispose]()
  })
  const queue = open()
  // A recheck that gives null lets the action run; a string is the reason why it may not. What
  // execute returns becomes the result in the inbox.
  const executor = {
    kind: 'session-rename' as ApprovalKind,
    recheck: vi.fn<ApprovalExecutor['recheck']>(async () => null),
    execute: vi.fn<ApprovalExecutor['execute']>(async () => 'renamed'),
  }
  // Only this first queue gets the executor. A test that opens another has to register it there
  // before an action can run.
  queue.registerExecutor(executor)
  // Files a rename from session "s" unless the request overrides fields. An override replaces
  // whole fields, so a test that changes the kind alone keeps the facts of a rename.
  const ask = (name: string, request: Partial<NewApproval> = {}) =>
    queue.request({
      requesterSessionId: 's',
      kind: 'session-rename',
      args: { name },
      preconditions: null,
      facts: { kind: 'session-rename', sessionId: 'x', sessionName: 'Old', newName: name },
      ...request,
    })
  // Reads the inbox of "s" only; what became of requests by other sessions doesn't show up here.
  const outcomes = () => db.listInboxItems('s', { kinds: ['approval'] }).map(({ payload }) => payload)
  // Polls until the request is neither pending nor running. An id that isn't stored passes at
  // once, as its status is undefined.
  const settled = (id: string) =>
    vi.waitFor(() => expect(['pending', 'running']).not.toContain(db.getApproval(id)?.status))
  return { fixture, db, queue, open, executor, ask, outcomes, settled, changes, lines, journal }
}

test('an approved action runs, and the session that asked finds what became of it in its inbox', async () => {
  const { queue, ask, outcomes, settled, changes, executor, journal } = openQueue()
  // The rest of the answer is compared as a whole, so a further field with a value in it would
  // fail the test.
  const { approvalId, summary, ...filed } = ask('New')
  expect([filed, summary]).toEqual([
    { status: 'awaiting-approval', expiresWith: 'session' },
    'Rename session "Old" to "New"',
  ])
  // The same request while the first still waits gives back the first one's id instead of filing
  // another, and the list below holds a single entry.
  expect(ask('New')).toMatchObject({ approvalId, repeated: true })
  expect(queue.listPending()).toMatchObject([{ id: approvalId, status: 'pending', requesterSessionName: 's' }])
  expect(queue.awaitingApprovalOf('s')).toBe('normal')

  // Both answers are given before either is awaited. The first one claims the request at once,
  // although its recheck is asynchronous, so the denial comes too late.
  const answers = await Promise.all([queue.resolve(approvalId, 'approve'), queue.resolve(approvalId, 'deny')])
  expect(answers).toEqual([{ status: 'running' }, { status: 'already-decided' }])
  await settled(approvalId)
  expect(executor.execute).toHaveBeenCalledExactlyOnceWith({ name: 'New' }, 's')
  expect(journal.record).toHaveBeenCalledTimes(1)
  expect(outcomes()).toMatchObject([{ approvalId, status: 'approved', result: 'renamed' }])
  // The full list shows that neither the repeated request nor the late denial caused a change.
  expect(changes).toEqual(['pending', 'running', 'approved'])
  expect([queue.awaitingApprovalOf('s'), queue.listPending()]).toEqual([undefined, []])
})

// The first two rows stop at the recheck, so the answer itself carries the reason. The third
// passes it and fails while running, when the answer "running" has already been given, so its
// failure shows only in the stored request.
test.each<{ name: string; executor: Partial<ApprovalExecutor>; answer: object }>([
  {
    name: 'that may no longer run',
    executor: { recheck: async () => 'The session was renamed.' },
    answer: { status: 'changed', reason: 'The session was renamed.' },
  },
  {
    name: 'that can’t be checked',
    executor: { recheck: () => Promise.reject(new Error('No such session')) },
    answer: { status: 'changed', reason: 'No such session' },
  },
  {
    name: 'that fails',
    executor: { execute: () => Promise.reject(new Error('Too long')) },
    answer: { status: 'running' },
  },
])('an action $name ends as changed', async ({ executor: own, answer }) => {
  const { queue, executor, ask, db, settled } = openQueue()
  // Registering the same kind again replaces the earlier executor. In the row that fails, the
  // row's own execute stands in for the mock, which therefore stays uncalled in all three.
  queue.registerExecutor({ ...executor, ...own })
  const { approvalId } = ask('New')
  expect(await queue.resolve(approvalId, 'approve')).toEqual(answer)
  await settled(approvalId)
  expect(db.getApproval(approvalId)).toMatchObject({ status: 'changed', reason: expect.any(String) })
  expect(executor.execute).not.toHaveBeenCalled()
})

test('an action that nobody can carry out says so', async () => {
  const { queue, ask } = openQueue()
  // No executor is registered for this kind. The request is filed all the same, and the lack of
  // one shows only when it is approved.
  const { approvalId } = ask('x', { kind: 'compose' })
  expect(await queue.resolve(approvalId, 'approve')).toEqual({
    status: 'changed',
    reason: 'Orvane has no way to carry out a compose approval, so nothing ran.',
  })
})

// Each answer holds the arguments after the id: decision, grant and choice. An undefined in the
// middle leaves out the grant to reach the choice.
test.each([
  { answer: ['maybe'], message: '"maybe" is not an approval decision.' },
  { answer: ['approve', 'forever'], message: '"forever" is not an approval grant.' },
  { answer: ['deny', 'always'], message: 'Only an approve can approve requests like it in advance.' },
  { answer: ['approve', undefined, 'other'], message: '"other" is not an approval choice.' },
  { answer: ['deny', undefined, 'allow-command'], message: 'Only an approve can carry a choice.' },
  { answer: ['approve', 'always', 'allow-command'], message: 'A choice and a grant cannot be combined.' },
  { answer: ['approve', undefined, 'allow-command'], message: 'This request does not offer allow-command.' },
  {
    facts: { kind: 'task-archive', taskName: 'Cart' },
    answer: ['approve', 'always'],
    message: 'This request cannot be approved in advance for always.',
  },
] as { facts?: ApprovalFacts; answer: [string, string?, string?]; message: string }[])(
  '$answer is refused',
  async ({ facts, answer, message }) => {
    const { queue, ask, db } = openQueue()
    // Rows without facts pass undefined here, which lets the default of ask apply and files an
    // ordinary rename.
    const { approvalId } = ask('New', facts && { kind: facts.kind, facts })
    await expect(queue.resolve(approvalId, ...answer)).rejects.toThrow(message)
    // A refused answer must not use up the request: it still waits for a proper one.
    expect(db.getApproval(approvalId)?.status).toBe('pending')
  },
)

test('a request can be taken back by the session that made it, until it is decided', async () => {
  const { queue, ask, executor, settled, outcomes } = openQueue()
  // Holds the recheck open, so that the test can look at the moment between the approval and the
  // start of the action.
  const gate = Promise.withResolvers<null>()
  executor.recheck.mockReturnValue(gate.promise)
  const [first, second] = [ask('A').approvalId, ask('B').approvalId]
  // Another session is told that there is no such request, and the request stays open, as the next
  // line shows by cancelling it.
  expect(queue.cancel(first, 'other')).toEqual({ result: 'not-found' })
  expect([queue.cancel(first, 's'), queue.cancel(first, 's')]).toEqual([
    { result: 'cancelled' },
    { result: 'settled', outcome: 'cancelled' },
  ])
  // Not awaited on purpose: the recheck is still held by the gate, so awaiting here would never
  // end.
  const answer = queue.resolve(second, 'approve')
  expect(queue.cancel(second, 's')).toEqual({ result: 'answering' })
  // The action has to be held before the gate opens, or it would finish with the default result
  // before the cancel below could find it running.
  const run = Promise.withResolvers<string>()
  executor.execute.mockReturnValue(run.promise)
  gate.resolve(null)
  await answer
  expect(queue.cancel(second, 's')).toEqual({ result: 'running' })
  run.resolve('done')
  await settled(second)
  // Two requests ended but there is one item: a session that takes back its own request isn't told
  // about it.
  expect(outcomes()).toHaveLength(1)
})

test('a grant approves what waits and what comes, for as long as it stands', async () => {
  const { queue, ask, settled, changes, db } = openQueue()
  const [first, second] = [ask('A').approvalId, ask('B').approvalId]
  const foreign = ask('C', { requesterSessionId: 'other' }).approvalId
  // The grant given with the first request also approves the second, which was already waiting in
  // the same session. The request of the other session stays pending.
  await queue.resolve(first, 'approve', 'session')
  await settled(second)
  expect(changes).toContain('approved by session')
  expect(db.getApproval(foreign)?.status).toBe('pending')
  // A grant for the session isn't listed among those that hold for always.
  expect(queue.listAlways()).toEqual([])

  await queue.resolve(foreign, 'approve', 'always')
  // The grant stands by now, so the request is approved as it is filed and never has to wait for
  // an answer.
  const later = ask('D', { requesterSessionId: 'other' })
  expect(later).toMatchObject({ status: 'approved', approvedBy: 'always' })
  await settled(later.approvalId)
  const [always] = queue.listAlways()
  // The count covers the later request that the grant let through, not the one whose approval
  // created it.
  expect(always).toMatchObject({ kind: 'session-rename', useCount: 1, createdFrom: { sessionLabel: 'other' } })
  // The second call finds nothing left to revoke. The next request has to wait for an answer
  // again.
  expect([queue.revoke(always!.id), queue.revoke(always!.id)]).toEqual([true, false])
  expect(ask('E', { requesterSessionId: 'other' }).status).toBe('awaiting-approval')
})

test('approving always carries out nothing that the agent of an archived task had asked for', async () => {
  const { queue, ask, settled, db, fixture } = openQueue()
  fixture.addTasks('left', 'open')
  const askFrom = (taskId: string) => {
    // Makes a session that works on the given task by copying the stored data of "other" under a
    // new id.
    db.saveSessionMetadata({ ...db.getSessionMetadata('other')!, id: `agent of ${taskId}`, taskId })
    return ask(taskId, { requesterSessionId: `agent of ${taskId}` }).approvalId
  }
  const [left, open] = [askFrom('left'), askFrom('open')]
  db.archiveTask('left')
  // The grant comes from a session with no part in either task, yet it reaches the waiting request
  // of the open one.
  await queue.resolve(ask('New').approvalId, 'approve', 'always')
  await settled(open)
  // The request from the archived task is passed over, not denied or expired: it keeps its pending
  // status.
  expect([left, open].map((id) => db.getApproval(id)?.status)).toEqual(['pending', 'approved'])
})

test('a grant for updates that are only prepared covers none that is applied too', async () => {
  const { queue, executor, ask, settled } = openQueue()
  // Registers the same mocks under a second kind, since the queue looks up executors by kind.
  queue.registerExecutor({ ...executor, kind: 'sync-operation' })
  const askForUpdate = (name: string, autoApply: boolean) => {
    // One flag sets both applying and pushing, so the two sorts of request differ in what happens
    // after the update is prepared.
    const facts = { kind: 'sync-operation', placeName: name, autoApply, pushAfterUpdate: autoApply } as const
    return ask(name, { kind: 'sync-operation', facts })
  }
  const prepared = askForUpdate('A', false).approvalId
  await queue.resolve(prepared, 'approve', 'always')
  await settled(prepared)
  // B matches what was approved and goes through. C would also apply and push its result, which is
  // more than the person agreed to, so it has to ask.
  expect([askForUpdate('B', false).status, askForUpdate('C', true).status]).toEqual(['approved', 'awaiting-approval'])
})

test('requests end with their session, and none that ran when the back end died runs again', async () => {
  const { queue, open, ask, db, executor, changes, outcomes } = openQueue()
  // The action never ends, so the first request is still running when the queue is disposed.
  executor.execute.mockReturnValue(new Promise(() => {}))
  const running = ask('A').approvalId
  await queue.resolve(running, 'approve')
  const waiting = ask('B', { requesterSessionId: 'other' }).approvalId
  queue.dispose()

  const next = open()
  // Nobody can tell how far the action got, so it ends as changed with the restart as its reason,
  // and the session finds that in its inbox.
  expect(db.getApproval(running)).toMatchObject({ status: 'changed', reason: expect.stringContaining('restarted') })
  expect(outcomes()).toMatchObject([{ approvalId: running, status: 'changed' }])
  // A request that was still waiting for its answer outlives the restart.
  expect(next.listPending()).toMatchObject([{ id: waiting }])
  db.setSessionArchived('other', true)
  // Archiving the session is followed by an explicit sweep here, after which its request has
  // expired and no session is left waiting.
  next.sweepRetired()
  expect(db.getApproval(waiting)?.status).toBe('expired')
  expect([changes.at(-1), next.awaitingSessions().size]).toEqual(['expired', 0])
  // An id that the queue doesn't know is answered as expired, with a reason, instead of being
  // rejected.
  expect(await next.resolve('gone', 'approve')).toMatchObject({ status: 'expired', reason: expect.any(String) })
  expect(executor.execute).toHaveBeenCalledTimes(1)
})

test('of three approved actions, the two that a restart kept from beginning run after it, once they were checked again', async () => {
  const { queue, open, ask, executor, db, outcomes, settled, changes } = openQueue()
  // Only the first call hangs; later calls fall back to the default that succeeds.
  executor.execute.mockImplementationOnce(() => new Promise(() => {}))
  const ids = ['First', 'Second', 'Third'].map((name) => ask(name).approvalId)
  // Approving returns for each although the first action never ends. The other two are running by
  // status but haven't begun, which is the state that the restart has to sort out.
  for (const id of ids) await queue.resolve(id, 'approve')
  queue.dispose()

  // What the last back end has begun itself, it does not take for cut off.
  vi.spyOn(db, 'listCutOffWork').mockImplementation((kind) => db.listBegunWork(kind))
  const next = open()
  // The first had begun, so it is closed and missing here. The two that hadn't begun keep their
  // status and wait to be resumed.
  expect(next.listPending()).toMatchObject(ids.slice(1).map((id) => ({ id, status: 'running' })))
  next.registerExecutor(executor)
  // The world may have moved on since the approval, so the third is made to fail its new check
  // while the second passes.
  executor.recheck.mockImplementation(async (args) =>
    (args as { name: string }).name === 'Third' ? 'It has that name by now.' : null,
  )
  // Comes after the executor is registered, because the resumed actions need one to be checked and
  // run.
  next.resumeCutOff()
  for (const id of ids) await settled(id)
  expect(outcomes()).toMatchObject([
    { status: 'changed', reason: expect.stringContaining('restarted') },
    { status: 'approved', result: 'renamed' },
    { status: 'changed', reason: 'It has that name by now.' },
  ])
  // The call for the first dates from before the restart, the second ran after it, and the third
  // was stopped by its check.
  expect(executor.execute.mock.calls.map(([args]) => args)).toEqual([{ name: 'First' }, { name: 'Second' }])
  // Nine changes are three for each request: pending, running and its end. Resuming must not
  // announce "running" a second time, or there would be more.
  expect([db.listBegunWork('approved-action'), next.listPending(), changes.length]).toEqual([[], [], 9])
})

describe('summaries', () => {
  const place = { placeName: 'orvane · main' }
  // The base for the session rows, which override its fields. The const assertion keeps the kind a
  // literal, so that the spread still fits the type of the facts.
  const start = {
    kind: 'session-start-mode',
    agentName: 'Scout',
    taskName: 'Fix',
    mode: 'plan',
    starterMode: null,
  } as const
  // Stands for two tasks, one named and one only counted. Used for both sides, it makes the 4
  // other tasks in the expected text.
  const side = { names: ['X'], more: 1 }
  // The texts are compared exactly, so spacing, punctuation and the absence of a final full stop
  // count too.
  test.each<[ApprovalFacts, string]>([
    [
      { kind: 'sync-operation', ...place, syncType: 'rebase', onto: 'dev', pushAfterUpdate: false },
      'Rebase "orvane · main" onto "dev". It prepares the result for review before it is applied. It leaves the applied result local',
    ],
    [
      { kind: 'compose-undo', ...place, force: true },
      'Undo the composed commits of "orvane · main". It undoes it even if Orvane reports that as unsafe',
    ],
    [
      {
        kind: 'task-archive',
        taskName: 'A',
        cleanup: true,
        worktrees: [{ name: 'w', loss: {} }],
        stopsSessions: [{ name: 's' }, { name: 't' }],
      },
      'Archive task "A" and delete its worktree "w". This stops sessions "s" and "t"',
    ],
    [{ kind: 'task-update', taskName: 'A' }, 'Update task "A"'],
    [
      {
        kind: 'task-update',
        taskName: 'A',
        stage: 'review',
        hold: true,
        until: { on: 'ci', pr: 'any' },
        stopsAgents: [{ name: 's' }],
      },
      'Update task "A": set its stage to review, put it on hold until CI finishes on the running pull requests and stop 1 running agent ("s")',
    ],
    [
      { kind: 'task-update', taskName: 'A', unarchive: true, ungroup: true },
      'Unarchive task "A" and take it out of its group',
    ],
    [
      {
        kind: 'task-family',
        taskName: 'A',
        adopterName: 'B',
        adopterKind: 'session',
        family: false,
        adopterSide: side,
        targetSide: side,
        staysInFamily: true,
      },
      'Drop task "A" from the family of chat "B", which parts 4 other tasks; it stays in the family through another link',
    ],
    [
      { ...start, starterMode: 'plan', writesInPlan: true },
      'Start Scout in plan mode on task "Fix", above the starting session\'s plan mode. It can still write files in its worktree in plan mode.',
    ],
    [
      { ...start, mode: null, defaultMode: true, newPlace: { repoName: 'orvane', branchName: 'fix' } },
      'Start Scout on its default mode on task "Fix". It first creates a worktree in "orvane" on branch "fix". Its permissions are unknown, so they are treated as the most permissive',
    ],
  ])('%o', (facts, summary) => expect(summarizeApproval(facts)).toBe(summary))

  test('work that would be lost is counted, or suspected', () => {
    // Null stands for a number that couldn't be found out, unlike 0, which means that nothing
    // would be lost.
    const unknown = { uncommittedFiles: null, unmergedCommits: null, unreachableCommits: null }
    // The zero adds no phrase, and the prefix goes before each phrase that remains, with 1 in the
    // singular and 2 in the plural.
    expect(describeLostWork({ uncommittedFiles: 1, unmergedCommits: 2, unreachableCommits: 0 }, 'loses ')).toEqual([
      'loses 1 uncommitted file',
      'loses 2 unmerged commits',
    ])
    expect(describeLostWork(unknown)).toEqual([
      'any uncommitted work Orvane could not read',
      'possibly some unmerged commits',
      'possibly some commits no branch reaches',
    ])
  })
})
