/*
 * Tests the answer cache and the timing log with clocks set by hand. `createCache` builds a cache
 * at day 100 over a made-up metric that notes each computation, so a test sees whether an answer
 * was kept by what `computed` returns. Ranges are five days long and given by their first day.
 */
import { expect, test } from 'vitest'
import type { MetricAnswer, MetricRequest } from '#common/insights/metrics.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { MetricDefinition } from '../metrics/registry.ts'
import type { InsightsChange } from '../store/changes.ts'
import { dayMs } from '../store/retention.ts'
import { createMetricAnswerCache } from './answer-cache.ts'
import { timeInsightsOp } from './op-timing.ts'

function createCache({ days = 30, maxEntries = 10 } = {}) {
  let now = 100 * dayMs
  const computed: string[] = []
  const cache = createMetricAnswerCache({ maxEntries, retentionDays: () => days, now: () => now })
  const definition = (id: string) =>
    ({
      id,
      compute: (_database: unknown, request: MetricRequest) => {
        computed.push(`${id} ${request.range.from / dayMs}`)
        return { id } as MetricAnswer
      },
      previous: () => ({ value: 1, n: 1, partial: false }),
      // Only the range that begins at day 90 has dollars, so the currencies tell which periods
      // were asked.
      currencies: (_database: unknown, { range }: MetricRequest) => [range.from === 90 * dayMs ? 'USD' : 'EUR'],
    }) as unknown as MetricDefinition
  return {
    cache,
    ask: (id: string, from: number, request: Partial<MetricRequest> = {}) => {
      const range = { from: from * dayMs, to: (from + 5) * dayMs }
      return cache.read(definition(id), {} as InsightsDatabase, { id, range, ...request })
    },
    // Moves the clock, which the cache reads on each request.
    pass: (days: number) => void (now += days * dayMs),
    /** Answers the requests that had to be computed since the last call. */
    computed: () => computed.splice(0),
  }
}

test.each<{ change: InsightsChange; stale: string[] }>([
  { change: { kind: 'rows' }, stale: ['task_cost 80', 'task_cost 90', 'turns 80'] },
  { change: { kind: 'rows', from: 81 * dayMs, to: 82 * dayMs, metrics: ['task_cost'] }, stale: ['task_cost 80'] },
  { change: { kind: 'rows', from: 85 * dayMs, to: 90 * dayMs }, stale: [] },
  { change: { kind: 'task-role' }, stale: ['turns 80'] },
])('$change makes stale: $stale', ({ change, stale }) => {
  const { cache, ask, computed } = createCache()
  const askAll = () => {
    ask('task_cost', 80)
    ask('task_cost', 90)
    ask('turns', 80, { groupBy: ['task_role'] })
    return computed()
  }
  // The first round fills the cache and the second is served from it, so whatever the third
  // computes was made stale by the change.
  expect(askAll()).toHaveLength(3)
  expect(askAll()).toEqual([])
  cache.invalidate(change)
  expect(askAll()).toEqual(stale)
})

test('an answer lasts until rows of its range expire, for ever when they have all', () => {
  const { ask, pass, computed } = createCache()
  ask('turns', 80)
  ask('turns', 10)
  // Day 110 is the last moment at which the answer from day 80 holds, with 30 days kept; half a
  // day later it is computed anew. The range from day 10 had expired before it was first asked.
  pass(10)
  ask('turns', 80)
  expect(computed()).toEqual(['turns 80', 'turns 10'])
  pass(0.5)
  ask('turns', 80)
  ask('turns', 10)
  expect(computed()).toEqual(['turns 80'])
})

test('the least recently used answer goes first', () => {
  // Each request takes two entries, its answer and its currencies, so four entries hold two
  // requests. Asking 'a' again leaves 'b' as the oldest, and 'c' pushes it out.
  const { ask, computed } = createCache({ maxEntries: 4 })
  ask('a', 80)
  ask('b', 80)
  ask('a', 80)
  ask('c', 80)
  computed()
  ask('a', 80)
  ask('b', 80)
  expect(computed()).toEqual(['b 80'])
})

test('a comparison adds the earlier period and its currencies', () => {
  const { ask, computed } = createCache()
  expect(ask('cost', 90)).toMatchObject({ currencies: ['USD'] })
  expect(ask('cost', 90, { compare: 'previous' })).toEqual({
    id: 'cost',
    previous: { value: 1, n: 1, partial: false },
    currencies: ['EUR', 'USD'],
  })
  // `compare` isn't part of the key, so the second request reuses the answer of the first.
  expect(computed()).toHaveLength(1)
})

test.each([
  { ms: 49.96, line: ['warn', { op: 'read', ms: 50, tail: true }] },
  { ms: 49.94, line: ['info', { op: 'read', ms: 49.9, tail: true }] },
])('an operation of $ms ms is logged by its rounded time', async ({ ms, line }) => {
  const { logger, lines } = createRecordingLogger()
  // Two readings of the clock for each of the two operations. 49.96 rounds to 50 and reaches the
  // limit for a warning, while 49.94 rounds to 49.9 and doesn't.
  const times = [0, ms, 0, ms]
  const timing = timeInsightsOp(logger, () => times.shift()!)
  await timing.timeAsync('read', async () => 1, () => ({ tail: true })) // prettier-ignore
  expect(lines.map(({ level, fields }) => [level, fields])).toEqual([line])
  // The error must pass through to the caller and still leave a line in the log.
  const fail = () => timing.time('fold', () => { throw new Error('no') }) // prettier-ignore
  expect(fail).toThrow('no')
  expect(lines[1]).toMatchObject({ scope: 'perf', message: 'insights op', fields: { op: 'fold', failed: true } })
})
