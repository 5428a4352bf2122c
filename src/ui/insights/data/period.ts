import type { TimeDimension, TimeRange } from '#common/insights/metrics.ts'

/** How far back the insights look, and by which steps. */
export const periods = {
  '24h': { unit: 'hour', count: 24 },
  '7d': { unit: 'day', count: 7 },
  '30d': { unit: 'day', count: 30 },
  '90d': { unit: 'week', count: 13 },
  '1y': { unit: 'month', count: 12 },
} as const satisfies Record<string, { unit: TimeDimension; count: number }>

export type InsightsPeriod = keyof typeof periods
export const defaultPeriod: InsightsPeriod = '7d'

export const isInsightsPeriod = (value: unknown): value is InsightsPeriod =>
  typeof value === 'string' && Object.hasOwn(periods, value)

/** Whole buckets of this page's calendar, up to the end of the one that is running. */
export function rangeOfPeriod(period: InsightsPeriod, now: number): TimeRange {
  const { unit, count } = periods[period]
  const date = new Date(now)
  const [year, month, day, hour] = [date.getFullYear(), date.getMonth(), date.getDate(), date.getHours()]
  const monday = day - ((date.getDay() + 6) % 7)
  const startAt = (steps: number): number => {
    switch (unit) {
      case 'hour':
        return new Date(year, month, day, hour + steps).getTime()
      case 'day':
        return new Date(year, month, day + steps).getTime()
      case 'week':
        return new Date(year, month, monday + 7 * steps).getTime()
      case 'month':
        return new Date(year, month + steps).getTime()
    }
  }
  // When clocks are set back an hour comes twice, and its end by the clock may lie before now.
  return { from: startAt(1 - count), to: Math.max(startAt(1), now + 1) }
}
