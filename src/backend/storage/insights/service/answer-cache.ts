/*
 * Answers metric requests from memory where it can and computes the rest. A read is split into
 * parts (the answer, the earlier period, the currencies of each span), which are kept as separate
 * entries with their own ranges. An entry goes when a change touches it, when its rows begin to
 * expire, or when there are too many entries.
 */
import type { MetricAnswer, MetricRequest, TimeRange } from '#common/insights/metrics.ts'
import { previousRange } from '#common/insights/time-buckets.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { MetricDefinition } from '../metrics/registry.ts'
import type { InsightsChange } from '../store/changes.ts'
import { dayMs, purgeHorizonDays } from '../store/retention.ts'

/** Keeps the answers to metric requests until the rows behind them change. */
export interface MetricAnswerCache {
  read(definition: MetricDefinition, database: InsightsDatabase, request: MetricRequest): MetricAnswer
  invalidate(change: InsightsChange): void
}

interface Entry {
  metricId: string
  value: unknown
  range: TimeRange
  usesTaskRole: boolean
  /** When rows of the range begin to expire, so that the answer changes. */
  validUntil: number
}

export function createMetricAnswerCache({
  maxEntries,
  retentionDays,
  now = Date.now,
}: {
  maxEntries: number
  retentionDays: () => number
  now?: () => number
}): MetricAnswerCache {
  /** Answers by request, from the least to the most recently used. */
  const entries = new Map<string, Entry>()

  function cached<T>(part: string, request: MetricRequest, range: TimeRange, days: number, compute: () => T): T {
    const key = JSON.stringify([part, request.id, range, keyOf(request)])
    const known = entries.get(key)
    // Taking the entry out and setting it again moves it to the end of the map, which keeps the
    // order of use that eviction relies on.
    entries.delete(key)
    if (known && now() <= known.validUntil) {
      entries.set(key, known)
      return known.value as T
    }
    const value = compute()
    // With 30 days kept, a range from day 80 has an expiry at day 110. Expiries already past are
    // left out below; when both are, the answer has no end.
    const expiries = [purgeHorizonDays(days), days].map((kept) => range.from + kept * dayMs)
    entries.set(key, {
      metricId: request.id,
      value,
      range,
      usesTaskRole: [...(request.groupBy ?? []), ...Object.keys(request.filters ?? {})].includes('task_role'),
      validUntil: Math.min(...expiries.filter((time) => time >= now()), Infinity),
    })
    if (entries.size > maxEntries) entries.delete(entries.keys().next().value!)
    return value
  }

  return {
    read(definition, database, request) {
      const days = retentionDays()
      const { compare, ...main } = request
      const { range } = main
      // A copy, because `previous` and `currencies` are set on it below and must not end up in the
      // kept answer.
      const answer = { ...cached('answer', main, range, days, () => definition.compute(database, main)) }
      const earlier = previousRange(range, request.timeZone)
      if (compare) {
        answer.previous = cached('previous', main, earlier, days, () => definition.previous(database, main))
      }
      if (definition.currencies) {
        const found = [range, ...(compare ? [earlier] : [])].flatMap((span) =>
          cached('currencies', main, span, days, () =>
            definition.currencies!(database, { ...main, groupBy: [], range: span }),
          ),
        )
        answer.currencies = [...new Set(found)].toSorted()
      }
      return answer
    },
    invalidate(change) {
      // Ranges exclude their end: a change from day 85 to 90 leaves an answer for days 80 to 85
      // alone. A change without bounds or metrics matches all of them.
      const isStale = ({ metricId, range, usesTaskRole }: Entry) => {
        if (change.kind === 'task-role') return usesTaskRole
        const { from = -Infinity, to = Infinity, metrics } = change
        return (metrics?.includes(metricId) ?? true) && range.from < to && from < range.to
      }
      for (const [key, entry] of entries) if (isStale(entry)) entries.delete(key)
    },
  }
}

/** Identifies a request by everything that changes its answer. */
function keyOf({ groupBy = [], filters = {}, aggregation, distinctOf, timeZone }: MetricRequest): unknown {
  // Filters are sorted by name and value, so their order makes no second entry; the order of
  // `groupBy` does.
  const sorted = Object.entries(filters).map(([name, values]) => [name, [values].flat().toSorted()] as const)
  return [groupBy, sorted.toSorted(([one], [other]) => (one < other ? -1 : 1)), aggregation, distinctOf, timeZone]
}
