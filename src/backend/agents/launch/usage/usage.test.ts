/*
 * Runs the usage service and the quota holds against a scripted account, on a fake clock that
 * starts at a fixed time. Tests change the `service` object, let minutes pass, and then look at
 * the number of fetches, the published updates, the current hold and the releases that the chat
 * received. Usage comes in by two roads, fetches from the service and reports of sessions, and
 * several tests set one against the other. The last table checks the merging of snapshots alone,
 * without a clock or a service.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { UsageError, UsageSnapshot } from '#common/agents/usage.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { openInsightsDatabase } from '#backend/storage/insights/database/insights-database.ts'
import { accountSlotOf } from '../accounts.ts'
import { openTestLaunching } from '../testing/test-launching.ts'
import { createLimitObservationStore } from './limit-observation-store.ts'
import { mergeUsageReading } from './snapshot-rules.ts'

const minute = 60_000
const own = { adapterId: 'a', accountId: null }
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

// Just these three are faked, so promises and other scheduling run for real. The clock stands
// still between calls of `pass`, which makes differences of a few milliseconds exact.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: 1_800_000_000_000 }))
afterEach(() => void vi.useRealTimers())

/** An account whose service answers `service`, with one chat that has a prompt waiting; `held` since the last run. */
function openUsage(adapter: Partial<AgentAdapter> = {}, held: QuotaHold[] = []) {
  // Read anew at each fetch: a test that changes a member here decides what the next fetch
  // answers. The reset lies one hour after opening, so whatever happens earlier has another cause.
  const service = {
    usedPct: 10,
    resetAt: Date.now() + 60 * minute,
    error: null as Partial<UsageError> | null,
    fetches: 0,
  }
  const fetchUsage: AgentAdapter['fetchUsage'] = async (_, { now }) => {
    // Counted before the error is looked at, so failed fetches count too.
    service.fetches++
    const { usedPct, resetAt, error } = service
    if (error)
      return { snapshot: null, error: { code: 'unknown', message: '', adapterId: 'a', fetchedAt: now, ...error } }
    return { snapshot: { adapterId: 'a', fetchedAt: now, windows: [{ kind: '5h', usedPct, resetAt }] }, error: null }
  }
  // The adapter's own members come last and can replace the defaults, `fetchUsage` included.
  const t = openTestLaunching([{ fetchUsage, supportsMultiAccount: true, ...adapter }])
  const insights = openInsightsDatabase(`${t.home}/insights.db`)
  const chat = { releases: [] as string[], failure: undefined as Error | undefined }
  const session = {
    state: 'idle' as const,
    hasExitedOrbiterAgent: false,
    hasAgentProcess: () => true,
    hasParkedPrompts: () => true,
    applyQuotaHold() {},
    releaseQuotaHold(reason: string) {
      // Noted before the throw, so a release that fails is in the list as well.
      chat.releases.push(reason)
      if (chat.failure) throw chat.failure
    },
  }
  const usage = t.quotaHolds.start({
    history: createLimitObservationStore(() => insights, t.logger),
    readSessionPlanUsage: async () => ({ reading: null, unreadable: false }),
    probePlanUsage: async () => null,
    sessions: {
      getSession: () => session,
      mayGoOn: () => true,
      listWaitingChats: () => ['s'],
      isResumableDormant: () => false,
      reconnectSession: async () => {},
      sessionScope: () => own,
      // Hands out the holds given at opening, as if the chat had kept them over a restart.
      getQuotaHeldSessions: () => held.map((hold) => ({ ...hold, sessionId: 's' })),
      listResetWaits: () => [],
      continueResetWaits: async () => 'ok',
    },
  })
  onTestFinished(() => {
    // The holds are disposed of while the database that their history uses is still open.
    t.quotaHolds.dispose()
    insights.close()
  })
  // Takes the reset in milliseconds and reports it in seconds; a null reset stays null. An `at` in
  // the past makes a report that arrives late.
  const report = (usedPercentage: number, resetAt: number | null, at = Date.now()) =>
    t.quotaHolds.ingestObservedRateLimits(
      'a',
      null,
      [{ window: 'five_hour', usedPercentage, resetsAt: resetAt && resetAt / 1000 }],
      at,
      's',
    )
  const hold = () => t.quotaHolds.holdFor('a', accountSlotOf('a', null))
  return { ...t, usage, service, chat, insights, report, hold, updates: t.collect('agent-usage-updated') }
}

test('accounts of one person share a reading, polled only while somebody subscribes', async () => {
  const t = openUsage({ readUsageIdentity: () => 'ann' })
  await t.usage.getUsageSnapshot(own)
  // Reading the snapshot doesn't fetch by itself; the subscription below does.
  expect(t.service.fetches).toBe(0)
  await t.usage.subscribeUsage(own, 'page')
  await t.usage.subscribeUsage({ adapterId: 'a', accountId: 'work' }, 'page')
  // Both accounts have the identity `ann`, so the second subscription gets its update from the
  // first one's fetch.
  expect([t.service.fetches, t.updates.map(({ accountId }) => accountId)]).toEqual([1, [null, 'work']])
  await pass(21 * minute)
  expect(t.service.fetches).toBe(3)
  t.usage.unsubscribeCallers(() => true)
  // These ten hours include the window's reset, which isn't fetched for either once the
  // subscribers are gone.
  await pass(600 * minute)
  expect(t.service.fetches).toBe(3)
})

test('a rate limit is waited out, also by the user, and the last snapshot stays', async () => {
  const t = openUsage()
  await t.usage.subscribeUsage(own, 'page')
  t.service.error = { code: 'rate-limited', retryAfterMs: 25 * minute }
  // A poll meets the limit on the way, and its 25 minutes aren't over at minute 34. The user's
  // refresh therefore gets the stored 10 percent beside the error, and the count stays at two.
  await pass(34 * minute)
  expect(await t.usage.refreshUsageNow(own)).toMatchObject({
    snapshot: { windows: [{ usedPct: 10 }] },
    error: { code: 'rate-limited' },
  })
  expect(t.service.fetches).toBe(2)
  t.service.error = null
  // The wait ends between minute 34 and 36, and the retry then clears the error.
  await pass(2 * minute)
  expect(t.updates.at(-1)!.result.error).toBeNull()
})

test('an expired token is not shown, and usage is read as soon as the program has renewed it', async () => {
  // One variable plays both sides: while the error is set, the token counts as expired and the
  // service refuses it.
  const t = openUsage({ isCredentialExpired: async (): Promise<boolean> => t.service.error !== null })
  await t.usage.subscribeUsage(own, 'page')
  t.service.error = { code: 'token-expired' }
  await pass(11 * minute)
  expect([t.service.fetches, (await t.usage.getUsageSnapshot(own)).error]).toEqual([2, null])
  t.service.error = null
  // One minute is enough for the recovery to notice the renewal.
  await pass(minute)
  expect(t.service.fetches).toBe(3)
})

test('reports of sessions count once and in order, and make the history', async () => {
  const t = openUsage()
  const { resetAt } = t.service
  // At 31 minutes old this report leaves no trace in the updates or the history.
  t.report(99, resetAt, Date.now() - 31 * minute)
  // The second 40 repeats the first, and the 90 is 3 ms old when a report of 2 ms ago is already
  // known, so both are dropped. The 40 and the 40.2 share one row of history, seen from 2 ms ago
  // to 1 ms ago, hence the span of 1.
  for (const [usedPct, ago] of [
    [40, 2],
    [40, 2],
    [90, 3],
    [40.2, 1],
  ] as const)
    t.report(usedPct, resetAt, Date.now() - ago)
  expect(t.updates.map(({ result }) => result.snapshot!.windows[0]!.usedPct)).toEqual([40, 40.2])
  expect(t.insights.all('SELECT used_pct, last_seen_at - first_seen_at AS span FROM limit_observations')).toMatchObject(
    [{ used_pct: 40, span: 1 }],
  )
})

test('a hold lasts until the reset, and a release that failed is tried again', async () => {
  const t = openUsage()
  t.report(100, t.service.resetAt)
  t.service.usedPct = 100
  await pass(59 * minute)
  expect([t.hold(), t.chat.releases]).toEqual([{ releaseAt: t.service.resetAt }, []])
  t.chat.failure = new Error('busy')
  // Three seconds past the reset the first release has been tried and has thrown. The second
  // `reset` in the list is the attempt that succeeds.
  await pass(minute + 3000)
  t.chat.failure = undefined
  await pass(5 * minute)
  expect([t.hold(), t.chat.releases]).toEqual([null, ['reset', 'reset']])
})

test('a hold outlives a restart, which reads again what sessions reported before the limit', async () => {
  const hold = { releaseAt: Date.now() + 60 * minute }
  const t = openUsage({}, [hold])
  t.service.usedPct = 100
  for (const ago of [10, 1]) t.report(90, t.service.resetAt, Date.now() - ago * minute)
  // The reports of 90 percent are below the limit and don't end the hold. Nobody subscribes in
  // this test, yet usage is read for the held chat.
  await pass(minute)
  expect([t.hold(), t.chat.releases]).toEqual([hold, []])
  t.service.usedPct = 0
  // Only 41 minutes have passed of the hold's 60, so the release comes from the reading of 0
  // percent.
  await pass(40 * minute)
  expect(t.chat.releases).toEqual(['reset'])
})

test('a turn that met a limit learns of the hold, which a later reading ends before its time', async () => {
  const t = openUsage()
  t.report(80, t.service.resetAt)
  await pass(1000)
  t.service.usedPct = 100
  await t.quotaHolds.refreshForLimit('a', null, true)
  expect(t.hold()).toEqual({ releaseAt: t.service.resetAt, fromUsage: true })
  t.service.usedPct = 0
  // The window's reset is still more than 45 minutes away, so the lower reading is what ends the
  // hold.
  await pass(11 * minute)
  expect(t.chat.releases).toEqual(['reset'])
})

test.each([
  {
    name: 'that is confirmed releases',
    redeem: async () => ({ code: 'reset' as const, windowsReset: 1 }),
    releases: ['reset'],
  },
  { name: 'that fails keeps the hold', redeem: () => Promise.reject(new Error('HTTP 500')), releases: [] },
])('a redemption $name', async ({ redeem, releases }) => {
  const t = openUsage({ redeemUsageReset: redeem })
  t.service.usedPct = 100
  t.report(100, t.service.resetAt)
  await pass(1000)
  t.service.usedPct = 0
  // One row rejects, and `allSettled` lets the test go on to the releases.
  await Promise.allSettled([t.usage.redeemUsageReset(own, 'credit', 'request')])
  // This stops short of the reset at 60 minutes. The service says 0 percent in both rows, so the
  // outcome of the redemption alone makes the difference.
  await pass(45 * minute)
  expect(t.chat.releases).toEqual(releases)
})

test.each(['readUsageIdentity', 'observeUsageOwnership'])(
  'the limit of one person does not hold the next, by %s',
  async (member) => {
    let person = 'ann'
    // Each row names the adapter member that tells who is signed in; it reads `person` at each
    // call, so the later change takes effect.
    const t = openUsage({ [member]: () => person })
    t.service.usedPct = 100
    await t.usage.refreshUsageNow(own)
    expect(t.hold()).not.toBeNull()
    await pass(1000)
    person = 'bob'
    t.service.usedPct = 5
    // The sign-in prompts a look at who owns the account now. The hold belonged to `ann`, so it
    // goes and the chat is released.
    t.signIns.recordLogin('a', null)
    await pass(1000)
    expect([t.hold(), t.chat.releases]).toEqual([null, ['reset']])
  },
)

test('the expiry of a login is swept, and read once more after sign-ins in quick succession', async () => {
  let reads = 0
  // Each read returns its own number, so an expiry of 2 shows that the second read was published.
  // The sweep makes the first, and the two sign-ins together make one more.
  const t = openUsage({ resolveLoginExpiry: async () => ++reads })
  await pass(minute)
  t.signIns.recordLogin('a', null)
  t.signIns.recordLogin('a', null)
  await pass(1000)
  expect([reads, t.updates.at(-1)!.result.loginExpiresAt]).toEqual([2, 2])
})

const balance = (remaining: number) => ({
  planBalance: { planName: null, remaining, includedPerCycle: null, unit: 'credits' },
})
const windows = (usedPct: number) => ['5h', '7d'].map((kind) => ({ kind, usedPct, resetAt: null }))

test.each<{
  name: string
  before: Partial<UsageSnapshot>
  read?: Partial<UsageSnapshot>
  count?: number
  after: object
}>([
  { name: 'a fresh balance wins', before: balance(9), read: balance(3), after: balance(3) },
  { name: 'a balance that is not told stays', before: balance(9), after: balance(9) },
  {
    name: 'exhaustion stays until its reset',
    before: { quotaExhausted: { resetAt: 11 } },
    after: { quotaExhausted: { resetAt: 11 } },
  },
  { name: 'exhaustion goes at its reset', before: { quotaExhausted: { resetAt: 10 } }, after: {} },
  {
    name: 'a count of none clears the credits',
    before: { resetCredits: { availableCount: 1, credits: [{ id: 'c' }] } },
    count: 0,
    after: {},
  },
  {
    name: 'a window that a session just told stays',
    before: { windows: windows(50) },
    read: { windows: windows(1) },
    after: { windows: [{ ...windows(50)[0], readAt: 1 }, windows(1)[1]] },
  },
])('merging: $name', ({ before, read, count, after }) => {
  const base = { adapterId: 'a', fetchedAt: 1, windows: [] }
  const reading = { snapshot: { ...base, ...read }, modelWindowsKnown: true, resetCreditCount: count }
  // The `5h` window was told at 9 and is 1 old at 10, within the 5 allowed, so its 50 percent
  // stays; `7d` has no such report and takes the new 1 percent. An exhaustion until 11 is still
  // ahead at 10, while one until 10 is over.
  const observed = { observedWindowAt: new Map([['5h', 9]]), observedFreshForMs: 5, nowMs: 10 }
  expect(mergeUsageReading({ reading, previous: { ...base, ...before }, ...observed })).toEqual({ ...base, ...after })
})
