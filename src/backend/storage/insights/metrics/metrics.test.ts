/*
 * Runs metrics against a real insights database in a temporary folder and compares whole answers,
 * series and coverage with figures worked out by hand. openMetrics gives a test its own database
 * and a registry with a fixed clock; rows go in through add or addTurn, and ask validates a
 * request before computing it. Sessions are added before the answer is asked for, because turns
 * are joined with them and a turn without its session would not count.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { MetricRequest } from '#common/insights/metrics.ts'
import { previousRange } from '#common/insights/time-buckets.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openInsightsDatabase } from '../database/insights-database.ts'
import { insertion } from '../store/rows.ts'
import { parseMetricRequest, validateMetricRequest } from './metric-request.ts'
import { createMetricRegistry } from './registry.ts'

const minute = 60_000
/**
 * Text without a zone is read as local time, so this is midnight wherever the tests run, and the
 * local bucket names below hold.
 */
const monday = Date.parse('2026-03-02T00:00')
/**
 * Always 24 hours. Where clocks go forward on 8 March, monday + 7 * day is 01:00 on 9 March, which
 * is still the second week.
 */
const day = 24 * 60 * minute

/**
 * By default the clock stands 20 days after monday, past the end of the 14 days that ask covers,
 * so no bucket is still running.
 */
function openMetrics(now = monday + 20 * day) {
  const folder = temporaryFolder()
  const database = openInsightsDatabase(join(folder.path, 'insights.db'))
  const registry = createMetricRegistry({ now: () => now, retentionDays: () => 365 })
  const add = (table: string, row: object) => database.run(...insertion(table, row))
  return {
    database,
    add,
    // Given columns are spread last and can override the defaults. A null time leaves the turn to
    // count at its session's start.
    addTurn: (at: number | null, columns: object = {}, session = 's') =>
      add('turns', { session_id: session, turn_key: (turns += 1), started_at: at, ...columns }),
    // A range in the request replaces the default one whole. Validation throws before anything is
    // computed, which the refusal cases rely on.
    ask: (id: string, request: Partial<MetricRequest> = {}) => {
      const whole = { id, range: { from: monday, to: monday + 14 * day }, ...request }
      const definition = registry.get(id)!
      validateMetricRequest(definition, whole)
      return definition.compute(database, whole)
    },
    registry,
    // The database is closed first, because its file lies in the folder that is disposed of next.
    [Symbol.dispose]() {
      database.close()
      folder[Symbol.dispose]()
    },
  }
}
/**
 * Shared by all tests of the file and never reset, so that no two turns from addTurn get the same
 * turn_key.
 */
let turns = 0

// Cases without an id ask for turns. Given a string, toThrow accepts an error whose message
// contains it.
test.each<{ request: Partial<MetricRequest>; message: string; id?: string }>([
  { request: { groupBy: ['a', 'b', 'c', 'd', 'e'] }, message: 'turns: group by at most 4 dimensions' },
  { request: { groupBy: ['day', 'hour'] }, message: 'turns: group by only one of day, week, month and hour' },
  { id: 'tokens', request: { filters: { token_kind: 'input' } }, message: 'tokens: token_kind is a split, not a filter; group by it instead' }, // prettier-ignore
  { id: 'sessions', request: { filters: { planet: 'x' } }, message: "sessions cannot be split by 'planet'; it supports adapter, task, task_role, repo, strategy, started_by, day, week, month, hour" }, // prettier-ignore
  { request: { aggregation: 'max' }, message: "turns cannot be aggregated as 'max'; it supports sum, distinct" },
  { request: { aggregation: 'distinct', distinctOf: 'x' }, message: "turns counts different values of task, session, repo, model; distinctOf 'x' is not one" }, // prettier-ignore
  { request: { distinctOf: 'task' }, message: "turns: distinctOf goes with the 'distinct' aggregation only" },
  { request: { range: { from: 5, to: 5 } }, message: 'turns: range.from must be before range.to' },
])('refuses: $message', ({ id = 'turns', request, message }) => {
  using metrics = openMetrics()
  expect(() => metrics.ask(id, request)).toThrow(message)
})

test('a request that is none is refused, and a filter of the view is none of the metric', () => {
  expect(() => parseMetricRequest({ id: 'turns', range: { from: '0', to: 1 } })).toThrow('metric request: range.from')
  using metrics = openMetrics()
  metrics.add('sessions', { session_id: 's', adapter_id: 'a' })
  metrics.addTurn(monday)
  // Neither filter is refused, as planet is above, nor applied: the one turn still counts.
  expect(metrics.ask('turns', { filters: { '@period': '7d', "x' OR 1": 'y' } }).value).toBe(1)
})

test('an answer by week and agent has a series, groups and cells', () => {
  // Eight days in, the week of 9 March has begun but not ended, hence its `incomplete` mark.
  using metrics = openMetrics(monday + 8 * day)
  for (const [session, adapter] of [
    ['s', 'a'],
    ['t', 'b|c'],
  ]) {
    // prettier-ignore
    metrics.add('sessions', { session_id: session, adapter_id: adapter, started_at: monday })
  }
  // Session s has two turns in the first week and one in the second. Session t adds two to the
  // first, one of them through its session's start, which makes 4 and 1.
  for (const at of [monday, monday + day, monday + 7 * day]) metrics.addTurn(at)
  metrics.addTurn(monday + day, {}, 't')
  // A turn without a time of its own counts at the start of its session.
  metrics.addTurn(null, {}, 't')

  const answer = metrics.ask('turns', { groupBy: ['week', 'adapter'] })
  expect(answer).toMatchObject({ value: 5, n: 5, timeZone: expect.any(String) })
  expect(answer.series).toEqual([
    { bucket: '2026-03-02', value: 4, n: 4 },
    { bucket: '2026-03-09', value: 1, n: 1, incomplete: true },
  ])
  // The bar in 'b|c' must stay inside one label and not divide the key into two parts.
  const part = (label: string) => [{ dim: 'adapter', label }]
  expect(answer.groups).toEqual([
    { key: 'a', value: 3, n: 3, parts: part('a') },
    { key: 'b|c', value: 2, n: 2, parts: part('b|c') },
  ])
  expect(answer.cells).toEqual([
    { bucket: '2026-03-02', key: 'a', value: 2, n: 2, parts: part('a') },
    { bucket: '2026-03-02', key: 'b|c', value: 2, n: 2, parts: part('b|c') },
    { bucket: '2026-03-09', key: 'a', value: 1, n: 1, parts: part('a'), incomplete: true },
  ])
  expect(answer.coverage).toMatchObject({
    partial: true,
    since: monday,
    notes: ['The start of 1 of 5 turns is not known.'],
  })
})

test('quantiles take values as numbers', () => {
  using metrics = openMetrics()
  metrics.add('sessions', { session_id: 's', adapter_id: 'a' })
  // Ten values from 1000 to 10000. The median lies halfway between 5000 and 6000; p90 lies at
  // position 0.9 * 9 = 8.1, so 9000 + 0.1 * 1000 = 9100. Compared as text, 9000 would beat 10000
  // as the maximum.
  for (let seconds = 1; seconds <= 10; seconds += 1) metrics.addTurn(monday, { duration_ms: seconds * 1000 })
  const values = (['median', 'p90', 'max'] as const).map(
    (aggregation) => metrics.ask('turn_duration_ms', { aggregation }).value,
  )
  expect(values).toEqual([5500, expect.closeTo(9100), 10_000])
})

test('a chain of commands is one row for each of its first four', () => {
  using metrics = openMetrics()
  metrics.add('sessions', { session_id: 's', adapter_id: 'a' })
  const subjects = ['execute:git add | git commit | git push', 'execute:a | b | c | d | e | f', 'tool:Read']
  for (const subject of subjects) {
    metrics.add('tool_calls', { session_id: 's', at: monday, call_key: subject, kind: 'execute', subject })
  }
  const { groups, value } = metrics.ask('tool_calls', { groupBy: ['step'] })
  // Three steps, four of the six, and one for the tool that is no command, whose step is the empty
  // key. Without the grouping, the three calls count once each.
  expect(value).toBe(8)
  expect(groups!.map(({ key }) => key)).toEqual(['', 'a', 'b', 'c', 'd', 'git add', 'git commit', 'git push'])
  expect(metrics.ask('tool_calls').value).toBe(3)
})

test('time that was worked is shared out over the hours, and cut at the ends of the range', () => {
  using metrics = openMetrics()
  metrics.add('sessions', { session_id: 's', adapter_id: 'a' })
  // Both ends are minutes from monday, so a negative start lies before the range.
  const work = (from: number, to: number) => metrics.addTurn(monday + from * minute, { ended_at: monday + to * minute })
  work(-30, 20)
  work(50, 130)
  const answer = metrics.ask('agent_ms', { groupBy: ['hour'], range: { from: monday, to: monday + 120 * minute } })
  // The first turn gives 20 minutes after the cut at 0. The second gives 10 to the first hour and
  // 60 to the next, and loses its last 10 at minute 120. Both touch the first hour, yet each
  // counts once in the total n.
  expect(answer).toMatchObject({ value: 90 * minute, n: 2 })
  expect(answer.series).toEqual([
    { bucket: '2026-03-02 00:00', value: 30 * minute, n: 2 },
    { bucket: '2026-03-02 01:00', value: 60 * minute, n: 1 },
  ])

  // Over the night, it waited for the person.
  const night = { from: monday + 1000 * minute, to: monday + 2000 * minute }
  // Of 1000 minutes, 990 were blocked, which leaves 10.
  metrics.addTurn(night.from, { ended_at: night.to, duration_ms: 1000 * minute, blocked_ms: 990 * minute })
  expect(metrics.ask('agent_ms', { range: night }).value).toBe(10 * minute)

  // The run spans 60 minutes, but its 15 active ones are what counts.
  const times = { started_at: monday, ended_at: monday + 60 * minute, active_ms: 15 * minute }
  metrics.add('subagent_runs', { session_id: 's', run_key: 'r', ...times })
  expect(metrics.ask('subagent_ms').value).toBe(15 * minute)
})

test('the earlier period has as many days, whatever the clocks did', () => {
  const zone = process.env.TZ
  process.env.TZ = 'Europe/Berlin'
  const at = (text: string) => Date.parse(text)
  // Clocks in Berlin go forward on 29 March 2026, so the earlier week has 167 hours. Going back by
  // the 168 hours of this range would end at 23:00 on 22 March.
  expect(previousRange({ from: at('2026-03-30T00:00'), to: at('2026-04-06T00:00') }).from).toBe(at('2026-03-23T00:00'))
  expect(previousRange({ from: 100, to: 150 })).toEqual({ from: 50, to: 100 })
  // Assigning undefined would store the text 'undefined', so a variable that was not set must be
  // deleted.
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
})

test('an agent that says nothing of its cost is told apart from one that says it sometimes', () => {
  using metrics = openMetrics()
  // Each session doubles as its own adapter, so that coverage has one entry for each pattern of
  // costs: none known, one of two, and both.
  for (const [session, costs] of Object.entries({ silent: [null, null], moody: [1, null], plain: [2, 3] })) {
    metrics.add('sessions', { session_id: session, adapter_id: session })
    for (const cost of costs) metrics.addTurn(monday, { cost_amount: cost }, session)
  }
  expect(metrics.ask('cost').coverage.adapters).toEqual([
    { adapterId: 'moody', status: 'partial', reason: '1 of 2 have no complete value.', rows: 2, noValue: 1 },
    { adapterId: 'plain', status: 'full', rows: 2, noValue: 0 },
    { adapterId: 'silent', status: 'none', reason: 'The agent does not say what its work costs.', rows: 2, noValue: 2 },
  ])
})
