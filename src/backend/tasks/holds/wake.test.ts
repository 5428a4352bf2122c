/*
 * Tests waiting tasks in two ways. Tables feed hand-made links and contexts to the validation and
 * the evaluation, which need no database. The later tests run the hold service, the scheduler and
 * the link reads on a test database, with hosts, and where needed clocks and timers, replaced by
 * fakes. Their steps build on each other, because each check judges what the steps before it have
 * stored.
 */
import { expect, test, vi } from 'vitest'
import type { WakeCondition } from '#common/tasks/wake.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createHoldService } from './hold-service.ts'
import type { WakeContext, WakeLink } from './wake-context.ts'
import { evaluateWakeCondition } from './wake-evaluation.ts'
import { createHeldTaskWakeScheduler } from './wake-scheduler.ts'
import { createWakeLinkReads } from './wake-link-reads.ts'
import { validateWakeCondition } from './wake-validation.ts'

/**
 * An open pull request with running checks and no reviews. A row states just the facts that differ
 * from this.
 */
const link = (url: string, facts: Partial<WakeLink> = {}): WakeLink => ({
  url,
  live: true,
  status: 'open',
  checks: 'pending',
  hasReadableChecks: true,
  mayGetChecks: false,
  reviewsBy: [],
  ...facts,
})
/**
 * Neither can be waited for: one is done already, the other is archived. 'self' is missing on
 * purpose, since the validation must refuse it before it looks up any task.
 */
const tasks = new Map([
  ['done', { archived: false, done: true, waitsForSelf: false }],
  ['archived', { archived: true, done: false, waitsForSelf: false }],
])
/**
 * The clock stands at 0, so the argument of `at` is also the length of the wait.
 */
const contextOf = (links: WakeLink[]): WakeContext => ({ now: 0, selfTaskId: 'self', links, tasks })
const at = (ms: number): WakeCondition => ({ on: 'time', at: new Date(ms).toISOString() })
/**
 * The address 'a' is the one that `link('a')` creates, so a second link 'b' is beside the point
 * for these conditions.
 */
const one = (on: 'ci' | 'review' | 'pr-closed'): WakeCondition => ({ on, prUrl: 'a' })
const any = (on: 'ci' | 'review' | 'pr-closed'): WakeCondition => ({ on, anyPr: true })

// The first rows sit on the limits: a wait of 0 ms counts as past, exactly 31_622_400_000 ms is
// accepted, and one more is too far. The two rows with a finished 'a' and a running 'b' differ
// only in the condition: 'b' can't help a wait for 'a', but it makes a wait for any possible.
test.each<[WakeCondition, WakeLink[], string | undefined]>([
  [at(0), [], 'time-past'],
  [at(31_622_400_000), [], undefined],
  [at(31_622_400_001), [], 'time-too-far'],
  [{ on: 'time', at: 'in 5' }, [], 'bad-time'],
  [{ on: 'task-done', taskId: 'self' }, [], 'self-target'],
  [{ on: 'task-done', taskId: 'done' }, [], 'task-unavailable'],
  [one('ci'), [link('a', { status: 'merged', checks: 'success' })], 'no-open-pr'],
  [one('ci'), [link('a', { checks: 'success' }), link('b')], 'ci-not-pending'],
  [any('ci'), [link('a', { checks: 'success' }), link('b')], undefined],
  [one('ci'), [link('a', { checks: null, hasReadableChecks: false })], 'checks-unreadable'],
  [any('review'), [link('a', { live: false })], 'no-open-pr'],
])('%j with %j is refused as %s', (wake, links, code) => {
  // An accepted condition gives null, which `?.` turns into the undefined of the table.
  expect(validateWakeCondition(wake, contextOf(links))?.code).toBe(code)
})

/**
 * For holds that are written straight to the database, past the checks of the hold service.
 */
const holdFor = (wake: WakeCondition) =>
  ({ source: 'user', sessionId: null, kind: 'on-hold', setAt: new Date().toISOString(), wake }) as const

/**
 * A host whose clock agrees with this machine.
 */
const hostClocks = { toHostTime: (_url: string, at: string) => at }

/**
 * A review as told without an id or a time; `byBob` gives the same one with both.
 */
const approved = { reviewsBy: ['bob:approved@1'] }
/**
 * The id is also the second of the time, so it must be a single digit: 2 gives R2 at 00:00:02.
 */
const byBob = (id: number) => ({ reviewsBy: [`bob:approved@1 R${id} 2026-01-01T00:00:0${id}.000Z`] })

// The fourth column is what was seen before. In 'one still running', 'b' has the default pending
// checks, so the success of 'a' is not enough. In 'one merged before', 'b' is missing from the
// baseline, so its merge is no news. In 'the last one closed', no open pull request is left, so a
// wait for checks ends with 'closed'.
test.each<[string, WakeCondition, WakeLink[], string[] | Record<string, string[]> | null, object | null]>([
  ['no checks', one('ci'), [link('a', { checks: 'none' })], null, { reason: 'gone' }],
  ['no checks yet', one('ci'), [link('a', { checks: 'none', mayGetChecks: true })], null, null],
  ['no checks yet on any', any('ci'), [link('a', { checks: 'none', mayGetChecks: true })], { a: [] }, null],
  ['unknown checks', one('ci'), [link('a', { checks: null })], null, null],
  ['a merge', one('ci'), [link('a', { status: 'merged' })], null, { reason: 'merged', url: 'a' }],
  ['a link set aside', one('pr-closed'), [link('a', { live: false })], null, { reason: 'gone' }],
  ['first sight of reviews', one('review'), [link('a', approved)], null, { baseline: approved.reviewsBy }],
  ['old reviews', one('review'), [link('a', approved)], approved.reviewsBy, null],
  [
    'an old review whose id is known now',
    one('review'),
    [link('a', byBob(1))],
    ['bob:approved@1'],
    { baseline: byBob(1).reviewsBy },
  ],
  ['the same review again', one('review'), [link('a', byBob(2))], byBob(2).reviewsBy, null],
  ['a second one on the same commit', one('review'), [link('a', byBob(2))], byBob(1).reviewsBy, { reason: 'approved' }],
  ['a second review', one('review'), [link('a', approved)], ['bob:changes_requested@0'], { reason: 'approved' }],
  [
    'one linked later',
    any('review'),
    [link('a'), link('b', approved)],
    { a: [] },
    { baseline: { a: [], b: approved.reviewsBy } },
  ],
  ['one still running', any('ci'), [link('a', { checks: 'success' }), link('b')], { a: [], b: [] }, null],
  [
    'one failing',
    any('ci'),
    [link('a'), link('b', { checks: 'failure' })],
    { a: [], b: [] },
    { reason: 'ci-failed', url: 'b' },
  ],
  ['one merged before', any('pr-closed'), [link('a'), link('b', { status: 'merged' })], { a: [] }, null],
  ['the last one closed', any('ci'), [link('a', { status: 'closed' })], { a: [] }, { reason: 'closed' }],
  ['an archived target', { on: 'task-done', taskId: 'archived' }, [], null, { reason: 'gone', url: '' }],
])('%s', (_name, wake, links, seen, verdict) => {
  // A list is the baseline of one pull request, an object that of any, and null stands for
  // neither.
  const [reviewsSeen, prsSeen] = Array.isArray(seen) ? [seen, null] : [null, seen]
  const found = evaluateWakeCondition(wake, reviewsSeen, contextOf(links), prsSeen)
  // The wrapper lets a null verdict be matched like the others. Matching in part lets a row leave
  // out the address.
  expect({ found }).toMatchObject({ found: verdict })
})

// No timer fires by itself here. The test moves `now` and calls `run`, then looks at which timers
// are planned.
test('the scheduler waits in steps for a far time and for checks, and wakes a task whose target is done', () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('timed', 'waiting', 'target', 'pushed')
  const { logger } = createRecordingLogger()
  // Fails any call to a host, as this test works on stored facts alone.
  const unused = () => Promise.reject(new Error('unused'))
  const holds = createHoldService({
    db,
    logger,
    hostClocks,
    provider: { listProviders: unused },
    reader: { refreshLinks: unused },
  })
  let now = Date.now()
  // Planned delays by callback. The callback also serves as the timer's handle, so clearing it
  // deletes its entry, and planning the same `run` again can't leave two.
  const timers = new Map<() => void, number>()
  const scheduler = createHeldTaskWakeScheduler<() => void>({
    db,
    holds,
    logger,
    now: () => now,
    setTimer: (run, delayMs) => (timers.set(run, delayMs), run),
    clearTimer: (run) => void timers.delete(run),
  })
  const noticeOf = (id: string) => db.getTaskSummary(id)?.notices?.[0]?.detail
  const notices = () => ['timed', 'waiting'].map(noticeOf)
  holds.setAside('timed', { disposition: 'on-hold', wake: at(now + 86_400_000) })
  holds.setAside('waiting', { disposition: 'on-hold', wake: { on: 'task-done', taskId: 'target' } })
  scheduler.run()
  // The wait of 86_400_000 ms is cut to the longest delay of 60_000. The wait for 'target' asks
  // for no timer, because time alone can't fulfil it.
  expect([[...timers.values()], notices()]).toEqual([[60_000], [undefined, undefined]])

  now += 86_400_000
  db.reportTaskStages([{ taskId: 'target', stage: 'done' }])
  scheduler.run()
  // Both tasks were woken in one run, and with no hold left there is nothing to plan.
  expect([timers.size, notices(), db.listWakeHolds()]).toEqual([0, ['time', 'task-done'], []])

  const url = 'https://github.com/acme/app/pull/1'
  // The checks must be pending at first, or the wait for them would be refused as
  // 'ci-not-pending'.
  const snapshot = {
    state: 'open',
    headSha: 'a',
    checks: 'pending',
    providerUpdatedAt: new Date(now).toISOString(),
  } as const
  db.attachTaskLink('pushed', { url, kind: 'pr', provider: 'github', identifier: '1', snapshot })
  holds.setAside('pushed', { disposition: 'on-hold', wake: { on: 'ci', anyPr: true } })
  // Stands for a push: a new head commit whose checks have not begun.
  db.refreshLinkSnapshot('pr', url, 'github', { ...snapshot, headSha: 'b', checks: 'none' })
  // At 0 and at 60_000 ms after the update checks may still begin, so the task stays on hold. Each
  // run plans another look, because nothing stored will change when that period ends.
  for (const wait of [0, 60_000]) {
    now += wait
    scheduler.run()
    expect([[...timers.values()], noticeOf('pushed')]).toEqual([[60_000], undefined])
  }
  // The update is now 660_000 ms old, which is past the period in which checks may still begin, so
  // 'none' counts as final.
  now += 600_000
  scheduler.run()
  expect([timers.size, noticeOf('pushed')]).toEqual([0, 'gone'])
})

test('a task never waits for one that waits for it, be it through others', () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('a', 'b', 'c')
  const { logger } = createRecordingLogger()
  const unused = () => Promise.reject(new Error('unused'))
  const holds = createHoldService({
    db,
    logger,
    hostClocks,
    provider: { listProviders: unused },
    reader: { refreshLinks: unused },
  })
  const hold = (id: string, taskId: string) =>
    holds.setAside(id, { disposition: 'on-hold', wake: { on: 'task-done', taskId } })
  hold('a', 'b')
  hold('b', 'c')
  // The search starts at the target: a waits for b, b waits for c, and c is the task that asks.
  expect(() => hold('c', 'a')).toThrow('waits for this one to be done')
  // Without b's hold the chain from a ends at b, so c may wait for a. The last call passes by not
  // throwing.
  holds.takeBack('b')
  hold('c', 'a')
})

test('a wait for any review begins although one of the pull requests keeps failing to be read', async () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('t')
  // Neither snapshot has reviews, so the baseline depends on the read below.
  for (const identifier of ['1', '2']) {
    const url = `https://github.com/acme/app/pull/${identifier}`
    db.attachTaskLink('t', { url, kind: 'pr', provider: 'github', identifier, snapshot: { state: 'open' } })
  }
  const holds = createHoldService({
    db,
    logger: createRecordingLogger().logger,
    hostClocks,
    provider: { listProviders: async () => [] },
    reader: {
      // Relies on being asked for both links at once: the first is reported as read, the second as
      // failed.
      refreshLinks: async ([read, failing]) => ({
        touchedTaskIds: [],
        changedLinks: 0,
        readLinkIds: [read!.id],
        failedLinkIds: [failing!.id],
        rateLimitedProviderIds: [],
      }),
    },
  })
  holds.setAside('t', { disposition: 'on-hold', wake: any('review') })
  await holds.readReviewBaseline('t')
  // The failed link must not keep the baseline of the whole hold open.
  expect(holds.awaitsReviewBaseline('t')).toBe(false)
})

test('the holds of a silent host keep no others from being read', async () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('silent', 'heard')
  for (const taskId of ['silent', 'heard']) db.setTaskStatus(taskId, 'on-hold', holdFor(any('review')))
  const read: string[] = []
  // The fake records a task once its read has ended, so a task that is stuck does not show up.
  const reads = createWakeLinkReads(db, {
    awaitsReviewBaseline: () => true,
    async readReviewBaseline(taskId) {
      // This promise never settles, like a host that gives no answer.
      if (taskId === 'silent') await new Promise(() => {})
      read.push(taskId)
    },
  })
  // Not awaited, because the pass can't end while the silent host's read is open.
  void reads.onPass()
  // Reads one after another could get stuck at 'silent' before 'heard' had its turn.
  await vi.waitFor(() => expect(read).toEqual(['heard']))
})

test('a review that came while the host was out of reach wakes the task once it answers, and one of before does not', async () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('t')
  const url = 'https://github.com/acme/app/pull/1'
  db.attachTaskLink('t', { url, kind: 'pr', provider: 'github', identifier: '1', snapshot: { state: 'open' } })
  // While this is undefined the host is out of reach, and the fake reports the link as failed.
  let reviewsBy: string[] | undefined
  const holds = createHoldService({
    db,
    logger: createRecordingLogger().logger,
    // The host's clock is an hour ahead.
    hostClocks: { toHostTime: (_url, at) => new Date(Date.parse(at) + 3_600_000).toISOString() },
    provider: { listProviders: async () => [] },
    reader: {
      async refreshLinks([link]) {
        const read = { touchedTaskIds: [], changedLinks: 0, readLinkIds: [] as string[], failedLinkIds: [] as string[] }
        // The reviews must be stored before the answer, as the answer itself carries just the ids
        // of the links.
        if (reviewsBy) db.refreshLinkSnapshot('pr', url, 'github', { state: 'open', reviewsBy })
        read[reviewsBy ? 'readLinkIds' : 'failedLinkIds'].push(link!.id)
        return { ...read, rateLimitedProviderIds: [] }
      },
    },
  })
  // Restores the real clock when the test ends, even if an expectation fails before that.
  using _clock = { [Symbol.dispose]: vi.useRealTimers }
  // A time on the host's clock: the hour it is ahead, plus minutes from now. `at(-5)` is thus five
  // minutes ago for the host, though 55 minutes ahead on this machine.
  const at = (minutes: number) => new Date(Date.now() + 3_600_000 + minutes * 60_000).toISOString()
  const hold = () => holds.setAside('t', { disposition: 'on-hold', wake: { on: 'review', prUrl: url } })
  const notice = () => db.getTaskSummary('t')?.notices?.[0]?.detail

  // First round: the hold begins while the host can't be read, so the first call below brings no
  // baseline.
  hold()
  await holds.readReviewBaseline('t')
  // Written before the hold began, so it belongs to the baseline and must not wake the task.
  // Without the conversion to host time it would look newer than the hold.
  reviewsBy = [`ada:commented@1 R1 ${at(-5)}`]
  await holds.readReviewBaseline('t')
  expect([holds.awaitsReviewBaseline('t'), notice()]).toEqual([false, undefined])

  // Second round: a fresh hold, again with the host out of reach at first.
  holds.takeBack('t')
  reviewsBy = undefined
  hold()
  await holds.readReviewBaseline('t')
  expect(holds.awaitsReviewBaseline('t')).toBe(true)
  // Ada's review is older than the hold and Bob's is newer, so the one read must both set the
  // baseline and wake the task for Bob's.
  reviewsBy = [`ada:commented@1 R1 ${at(-5)}`, `bob:changes_requested@1 R2 ${at(5)}`]
  await holds.readReviewBaseline('t')
  // No hold is left, and the notice names Bob's verdict rather than Ada's comment.
  expect([db.getTaskHold('t'), notice()]).toEqual([null, 'changes-requested'])

  // Some hosts tell no times.
  reviewsBy = undefined
  hold()
  await holds.readReviewBaseline('t')
  // Just `Date` is faked, so promises and timers go on as usual while the clock jumps an hour.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 })
  // Neither entry has a time. Ada's comment on this commit was stored with the link before this
  // hold and Eve's approval was not, so the wake is expected for Eve's.
  reviewsBy = ['ada:commented@1', 'eve:approved@1']
  await holds.readReviewBaseline('t')
  expect([db.getTaskHold('t'), notice()]).toEqual([null, 'approved'])
})
