/*
 * Checks the steps between the back end's answers and what the cards show: merging coverage,
 * building rows and series, naming models and buckets, and reading periods and filters. The
 * functions are called directly with small answers made by the helpers below, without a page or a
 * client.
 */
import { expect, test } from 'vitest'
import type { AdapterCoverage, MetricCoverage } from '#common/insights/metrics.ts'
import { loadLocale } from '#contract/messages/locales.ts'
import { createTranslator, translateToEnglish as t } from '#contract/messages/translator.ts'
import { taskFilterOptionsFromUsage } from '../filter-options.ts'
import { mergeMetricCoverage } from './coverage.ts'
import { translateCoverage } from './coverage-texts.ts'
import { filtersOfTokens } from './filter-tokens.ts'
import { modelDisplayName } from './model-name.ts'
import { rangeOfPeriod } from './period.ts'
import { agentModelRows, approvalRows, taskRepoRows, toolUsageRows } from './rows.ts'
import { formatBucketLabel, groupSeriesByKey } from './series.ts'

/**
 * Keys join the values of their dimensions with `|`, as in `a|x|y`.
 */
const group = (key: string, value: number | null) => ({ key, value, n: 1 })
/**
 * By default an answer without rows or gaps, so a test names just what matters to it.
 */
const coverage = (given: Partial<MetricCoverage>): MetricCoverage => ({
  partial: false,
  rows: 0,
  approxRows: 0,
  notes: [],
  adapters: [],
  since: null,
  ...given,
})
/**
 * An agent at `full` adds no status to the merged coverage, so tests that need one must set it.
 */
const agent = (adapterId: string, given: Partial<AdapterCoverage>): AdapterCoverage => ({
  adapterId,
  status: 'full',
  rows: 0,
  noValue: 0,
  ...given,
})

test('what several answers leave out is told once', () => {
  // Agent `a` has 6 + 2 rows, 3 of them without a value, and its `none` outlasts the later
  // `partial`. Agent `b` has no rows, so it is told by its status alone.
  const merged = mergeMetricCoverage([
    coverage({
      notes: ['3 of 5 turns', 'No costs'],
      adapters: [
        agent('a', { status: 'none', reason: 'silent', rows: 6, noValue: 3 }),
        agent('b', { status: 'partial' }),
      ],
    }),
    coverage({ partial: true, notes: ['12 of 40 turns'], adapters: [agent('a', { status: 'partial', rows: 2 })] }),
  ])
  expect(merged).toEqual({
    partial: true,
    notes: ['3 of 5 turns', 'No costs'],
    adapters: [
      { adapterId: 'a', status: 'none', reason: 'silent' },
      { adapterId: 'b', status: 'partial' },
    ],
    exactShare: 1 - 3 / 8,
    byAgent: [{ adapterId: 'a', rows: 8, noValue: 3 }],
    missing: 3,
  })
  // No agent tells of rows here, so the approximate ones count: 1 - 50 / 200.
  expect(mergeMetricCoverage([coverage({ rows: 200, approxRows: 50 })]).exactShare).toBe(0.75)
  expect(mergeMetricCoverage([coverage({ rows: 200 })]).exactShare).toBeNull()
})

// Sentences are found with their numbers masked, and the numbers are put back into the
// translation. An unknown sentence stays as it came.
test.each([
  ['The agent does not say what its work costs.', 'El agente no indica cuánto cuesta su trabajo.'],
  ['1 of 2 have no complete value.', 'Sin valor completo: 1 de 2.'],
  ['The start of 12 of 40 turns is not known.', 'No se conoce el inicio de 12 de 40 turnos.'],
  ['What a newer version says.', 'What a newer version says.'],
])('a page in Spanish says "%s" as "%s"', async (said, shown) => {
  expect(translateCoverage(createTranslator(await loadLocale('es')), said)).toBe(shown)
})

test('agents and models are the twelve that worked longest, with what is known of their tokens and costs', () => {
  // Times run from 1 for `m0` to 13 for `m12`. After the two longer ones below, ten places are
  // left, which go to `m12` down to `m3`.
  const time = Array.from({ length: 13 }, (_each, index) => group(`a|m${index}`, index + 1))
  const cost = {
    groups: [group('a|x|y', 0.5)],
    currencies: ['USD'],
    coverage: { adapters: [agent('b', { status: 'none', reason: 'It never says.' })] },
  }
  // `lost` has the longest time but no model in its key, and `a|none` has no time, so neither may
  // take a place.
  const rows = agentModelRows(
    [...time, group('a|x|y', 99), group('b|m', 98), group('lost', 100), group('a|none', null)],
    {
      tokens: [group('a|x|y|input', 10), group('a|x|y|cache_read', 5)],
      turns: [group('a|x|y', 3)],
      cost,
    },
  )
  expect(rows).toHaveLength(12)
  // The model is all that follows the first `|`, even with another one in it. The total is 10
  // input and 5 cache tokens.
  expect(rows[0]).toMatchObject({
    adapterId: 'a',
    model: 'x|y',
    turns: 3,
    input: 10,
    total: 15,
    hasTokens: true,
    cost: 0.5,
  })
  // The reason for the missing cost comes from the coverage of the agent, found by its id.
  expect(rows[1]).toMatchObject({ adapterId: 'b', hasTokens: false, cost: null, costReason: 'It never says.' })
  expect(rows.at(-1)).toMatchObject({ model: 'm3' })
})

test('approvals, skills and tasks are rows of their own', () => {
  // The subject holds a `|` itself, so the outcome is what follows the last one. `expired` is
  // neither allowed nor rejected and counts as other.
  const approvals = [group('execute:a | b|allow', 2), group('execute:a | b|reject', 1), group('tool:Z|expired', 3)]
  expect(approvalRows([...approvals, group('|allow', 9), group('none|allow', 0)])).toEqual([
    { subject: 'execute:a | b', allow: 2, reject: 1, other: 0, total: 3 },
    { subject: 'tool:Z', allow: 0, reject: 0, other: 3, total: 3 },
  ])
  // The plugin is known from one of the two groups and kept for the row; a group without a name is
  // dropped.
  expect(toolUsageRows([group('review|typed|', 2), group('review|tool|kit', 3), group('|tool|', 1)])).toEqual([
    { name: 'review', plugin: 'kit', typed: 2, tool: 3, count: 5 },
  ])
  const parts = [
    { dim: 'task', label: 'Cart', deleted: true as const, deletedAt: 5 },
    { dim: 'repo', label: 'shop' },
  ]
  // The key `t` has no part for a repo and gives no row.
  expect(taskRepoRows([{ ...group('t|r', 7), parts }, group('t', 7)], new Map([['t|r', 1]]))).toEqual([
    {
      key: 't|r',
      taskId: 't',
      repoId: 'r',
      taskName: 'Cart',
      taskDeleted: true,
      taskDeletedAt: 5,
      repoName: 'shop',
      repoDeleted: false,
      tokens: 7,
      cost: 1,
    },
  ])
})

test('a task that is gone is offered last, whatever was done in it', () => {
  const entry = (key: string, value: number, label: string, deleted?: true) => ({
    key,
    value,
    parts: [
      { dim: 'task', label, ...(deleted && { deleted }) },
      { dim: 'repo', label: key.slice(-1) },
    ],
  })
  const entries = [entry('x|r', 9, 'Old', true), entry('a|r', 1, 'One'), entry('b|r', 2, 'Two'), entry('a|s', 2, 'One')]
  // `x` has the most use and still comes last, as it is deleted. Task `a` was worked on in two
  // repos but is offered once, and the entry without a task gives no option.
  expect(taskFilterOptionsFromUsage([...entries, { key: '|r', value: 9 }], new Map([['r', 'shop']]), t)).toEqual([
    { value: 'a', label: 'One · shop' },
    { value: 'b', label: 'Two · shop' },
    { value: 'x', label: 'Old · shop · deleted' },
  ])
})

test('series are laid onto the axis, the largest first', () => {
  const cell = (bucket: string, key: string, value: number) => ({ bucket, key, value, n: 1 })
  // Series `c` adds up to 0 and is dropped. Bucket `9` is not on the axis, so the total of `a` is
  // 1, not 8.
  const cells = [cell('1', 'a', 1), cell('2', 'b', 5), cell('1', 'c', 0), cell('9', 'a', 7)]
  expect(groupSeriesByKey(cells, ['1', '2'])).toEqual([
    { key: 'b', label: 'b', total: 5, values: [0, 5] },
    { key: 'a', label: 'a', total: 1, values: [1, 0] },
  ])
})

// In "Dec 27" the number is the day, in "Dec 26" the year. A key that is no date is shown as it
// is.
test.each([
  ['2026-12-27 07:00', 'hour', '07:00'],
  ['2026-12-27', 'day', 'Dec 27'],
  ['2026-12', 'month', 'Dec 26'],
  ['some day', 'day', 'some day'],
] as const)('the bucket %s of a %s reads %s', (key, unit, label) => {
  expect(formatBucketLabel(key, unit, 'en')).toBe(label)
})

// A Claude id is shortened only if two numbers end it, so one with a date stays whole. For GPT,
// all that follows the version is cut.
test.each([
  ['claude-opus-4-5', 'Opus 4.5'],
  ['claude-opus-4-5-20251101', 'claude-opus-4-5-20251101'],
  ['claude-3-5-sonnet', 'claude-3-5-sonnet'],
  ['sonnet', 'Sonnet'],
  ['gpt-5.1-codex', 'GPT-5.1'],
  ['gpt-5-mini', 'GPT-5'],
  ['', ''],
])('the model %s is called %s', (model, name) => expect(modelDisplayName(model)).toBe(name))

test('a period holds whole buckets, up to the end of the running one', () => {
  // Month 11 is December, and this day is a Sunday: its week began on Monday the 21st, and twelve
  // weeks earlier is September 28.
  const now = new Date(2026, 11, 27, 15, 30).getTime()
  const range = (period: Parameters<typeof rangeOfPeriod>[0]) => {
    const { from, to } = rangeOfPeriod(period, now)
    // The Swedish format reads year first and in local time, so the expected texts hold in other
    // time zones too.
    return [from, to].map((time) => new Date(time).toLocaleString('sv'))
  }
  expect(range('24h')).toEqual(['2026-12-26 16:00:00', '2026-12-27 16:00:00'])
  expect(range('7d')).toEqual(['2026-12-21 00:00:00', '2026-12-28 00:00:00'])
  expect(range('90d')).toEqual(['2026-09-28 00:00:00', '2026-12-28 00:00:00'])
  expect(range('1y')).toEqual(['2026-01-01 00:00:00', '2027-01-01 00:00:00'])
})

test('tokens of one dimension add up, and foreign ones are left out', () => {
  // The first colon ends the dimension, so `b:c` stays whole. `sky` is no dimension, and `task:`
  // has no value.
  expect(filtersOfTokens(['repo:a', 'model:b:c', 'repo:d', 'sky:blue', 'task:'])).toEqual({
    repo: ['a', 'd'],
    model: ['b:c'],
  })
})
