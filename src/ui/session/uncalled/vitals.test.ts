/*
 * Checks how a usage reading is chosen between an account's snapshot and a running session's
 * limits, and when a forced read counts as accepted. Ages are counted back from a fixed clock, so
 * the results don't depend on when the tests run. The last test goes through the query cache: it
 * fills one key after another and asks for the kind after each step.
 */
import { expect, test } from 'vitest'
import type { UsageSnapshot } from '#common/agents/usage.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { collectVitalsStates, fetchAndValidateQuery, resolveSessionVitals, vitalsKindOf } from './vitals.ts'

const nowMs = 1_000_000_000
const hourMs = 3_600_000
const fetched = (hoursAgo: number): UsageSnapshot => ({
  adapterId: 'a',
  fetchedAt: nowMs - hoursAgo * hourMs,
  windows: [{ kind: '5h', usedPct: 10, resetAt: null }],
})
/**
 * 80 here against 10 in `fetched`, so the percentage alone tells which reading was chosen.
 */
const limits = [{ window: 'five_hour', usedPercentage: 80, resetsAt: null }]

test.each([
  { name: 'a fresh reading', mode: 'fetched', hoursAgo: 0, seenAgo: 0, ghosted: false, used: 10 },
  { name: 'an old reading', mode: 'fetched', hoursAgo: 9, seenAgo: 0, ghosted: true, used: 10 },
  {
    name: 'an old reading that is all there will be',
    mode: 'cached',
    hoursAgo: 9,
    seenAgo: 0,
    ghosted: false,
    used: 10,
  },
  { name: 'an old reading beside a newer session', mode: 'live', hoursAgo: 9, seenAgo: 1, ghosted: false, used: 80 },
  { name: 'an old reading beside an older session', mode: 'live', hoursAgo: 9, seenAgo: 12, ghosted: true, used: 10 },
] as const)('$name', ({ mode, hoursAgo, ghosted, used, seenAgo }) => {
  // A `seenAgo` of 0 stands for no session: `seen` is then `false`, and spreading that adds no
  // properties.
  const seen = seenAgo > 0 && { sessionRateLimits: limits, sessionObservedAt: nowMs - seenAgo * hourMs }
  const vitals = resolveSessionVitals({ adapterId: 'a', snapshot: fetched(hoursAgo), mode, nowMs, ...seen })
  expect(vitals.ghosted).toBe(ghosted)
  expect(vitals.resolved?.snapshot.windows[0]?.usedPct).toBe(used)
})

test('only an answer that is accepted counts, and later reads are as they were', async () => {
  const queryClient = createPageQueryClient()
  const queryKey = ['key']
  const queryFn = async () => 'answer'
  const ask = (accepts: boolean) => fetchAndValidateQuery(queryClient, { queryKey, queryFn }, () => accepts)
  expect([await ask(true), await ask(false)]).toEqual([true, false])
  // The wrapper that calls the validator must be gone from the query, or later reads would run it
  // too.
  expect(queryClient.getQueryCache().find({ queryKey })?.options.queryFn).toBe(queryFn)
  // Without a function in the options nothing is read, even though the cached query still has one.
  expect(await fetchAndValidateQuery(queryClient, { queryKey }, () => true)).toBe(false)
})

test('what a running session tells of its limits counts where the account has no reading, or an old one', () => {
  const queryClient = createPageQueryClient()
  const parameters = { adapterId: 'a', accountId: null, source: { mode: 'live', sessionId: 's' } } as const
  const kind = () => vitalsKindOf(collectVitalsStates(queryClient, parameters), parameters, { canRead: true }, nowMs)
  expect(kind()).toBe('loading')
  queryClient.setQueryData(queryKeys.agentUsage('a', null), { snapshot: fetched(9) })
  expect(kind()).toBe('ghosted')
  // `vitalsKindOf` passes on no time for these limits, yet they are enough to replace the old
  // reading.
  queryClient.setQueryData(queryKeys.agentSessions(), [{ id: 's', observed: { rateLimits: limits } }])
  expect(kind()).toBe('usage')
})
