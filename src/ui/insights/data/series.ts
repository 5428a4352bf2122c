/*
 * Lays measured buckets onto the fixed axis of a chart and writes the labels of that axis. Cells
 * are grouped by key, and each group is aligned to the same list of buckets, so one index means
 * the same time in all series.
 */
import type { MetricBucket, MetricCell, TimeDimension } from '#common/insights/metrics.ts'

export interface ChartSeries {
  key: string
  label: string
  total: number
  /** One for each bucket of the axis. */
  values: number[]
}

/** What was measured in no bucket counts 0. */
export function alignSeries(series: readonly MetricBucket[], keys: readonly string[]): number[] {
  // With the axis `a, b, c` and only `b` measured as 4, the result is 0, 4, 0. Buckets outside the
  // axis are dropped, so they don't reach the totals either.
  const values = new Map(series.map(({ bucket, value }) => [bucket, value ?? 0]))
  return keys.map((key) => values.get(key) ?? 0)
}

/** The largest first. What adds up to nothing is left out. */
export function groupSeriesByKey(cells: readonly MetricCell[], keys: readonly string[]): ChartSeries[] {
  return [...Map.groupBy(cells, ({ key }) => key)]
    .map(([key, points]) => {
      const values = alignSeries(points, keys)
      return { key, label: points[0]?.label ?? key, total: values.reduce((sum, value) => sum + value, 0), values }
    })
    .filter(({ total }) => total > 0)
    .toSorted((a, b) => b.total - a.total)
}

export function formatBucketLabel(key: string, unit: TimeDimension, locale: string): string {
  // `2026-05-04` gives 2026, 5, 4 and hour 0; parts that are missing take the defaults. A key with
  // a part that is no number is shown as it stands.
  const [year = NaN, month = 1, day = 1, hour = 0] = key.split(/[- :]/).map(Number)
  if (![year, month, day, hour].every(Number.isFinite)) return key
  if (unit === 'hour') return `${String(hour).padStart(2, '0')}:00`
  // Months count from 0 here. The date is built and formatted in the same local zone, so the day
  // can't shift.
  const date = new Date(year, month - 1, unit === 'month' ? 1 : day)
  const parts = unit === 'month' ? ({ year: '2-digit' } as const) : ({ day: 'numeric' } as const)
  return new Intl.DateTimeFormat(locale, { month: 'short', ...parts }).format(date)
}
