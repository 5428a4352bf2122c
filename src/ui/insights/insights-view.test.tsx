/*
 * Renders the insights view in a browser with a client that answers from fixed figures. One test
 * checks when the notice about missing earlier figures appears, the other how the lines of two
 * weeks are drawn. Both wait for the page to settle, since the answers arrive asynchronously.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { MetricAnswer, MetricRequest } from '#common/insights/metrics.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { InsightsView } from './insights-view.tsx'

/**
 * Months count from 0, so this is 4 May up to 11 May, the end not included: seven days.
 */
const week = { from: Date.UTC(2026, 4, 4), to: Date.UTC(2026, 4, 11) }

test.each([
  { name: 'who began in the period is told since when there are figures', before: 0, notices: 1 },
  { name: 'who has worked for longer is not told that nothing was before', before: 400, notices: 0 },
])('$name', async ({ before, notices }) => {
  const metric = async ({ id, range }: MetricRequest): Promise<MetricAnswer> => {
    // The view asks for the week itself and for all time before it. The start of the range tells
    // the two requests apart.
    const value = range.from === week.from ? 9 : before
    // Of the rows in the range, whatever came earlier.
    const since = value > 0 ? range.from + 3_600_000 : null
    const coverage = { partial: false, rows: value, approxRows: 0, notes: [], adapters: [], since }
    return { id, unit: 'count', value, aggregation: 'sum', n: value, coverage, computedAt: 0 }
  }
  await openTestWindow({
    pages: { dashboard: () => <InsightsView query={{ range: week }} period="7d" filterBar={null} /> },
    client: { insights: { metric, listMetrics: async () => [{ id: 'turns', unit: 'count', dims: [] }] } },
  })
  // Waiting for the 9 first keeps the case with no notices from passing on a page that is still
  // empty.
  await expect.element(page.getByRole('region', { name: 'In all' }).getByText('9', { exact: true })).toBeVisible()
  await expect.poll(() => page.getByText('There are no figures from before').elements()).toHaveLength(notices)
})

test('days without work stand in the line of the week before as well', async () => {
  const metric = async ({ id, groupBy }: MetricRequest): Promise<MetricAnswer> => {
    const coverage = { partial: false, rows: 4, approxRows: 0, notes: [], adapters: [], since: null }
    const answer = { id, unit: 'count', aggregation: 'sum', n: 4, coverage, computedAt: 0, timeZone: 'UTC' } as const
    if (!groupBy) return { ...answer, value: 4 }
    const series = [{ bucket: '2026-05-04', value: 4, n: 4 }]
    // The week before runs from 27 April to 3 May. Only its second and last day have figures, and
    // the five others have no bucket at all.
    const earlier = ['2026-04-28', '2026-05-03'].map((bucket) => ({ bucket, value: 2, n: 2 }))
    return { ...answer, value: 4, series, previous: { value: 4, n: 4, partial: false, series: earlier } }
  }
  await openTestWindow({
    pages: { dashboard: () => <InsightsView query={{ range: week }} period="7d" filterBar={null} /> },
    client: { insights: { metric, listMetrics: async () => [{ id: 'turns', unit: 'count', dims: ['day'] }] } },
  })
  // In SVG a larger y lies lower: 28 is the zero line and 2 the highest value, 4. A value of 2
  // lies halfway, at 15.
  const heights = () =>
    [...document.querySelectorAll('polyline')].map((line) => [...line.points].map(({ y }) => Math.round(y)))
  // The earlier week comes first, with its points at the second and seventh place. The five days
  // without a bucket must lie on the zero line rather than be skipped.
  await expect.poll(heights).toEqual([
    [28, 15, 28, 28, 28, 28, 15],
    [2, 28, 28, 28, 28, 28, 28],
  ])
})
