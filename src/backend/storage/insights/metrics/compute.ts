/*
 * Answers a metric request from the rows in the database, for the range asked or the one before
 * it. A request is turned into a few groupings, which `computeGroups` works out together, either
 * as sums or by another aggregation. The resulting rows are then shaped into a total, a series
 * over time, groups and cells, and buckets that hold only part of their time are marked. Nothing
 * is stored here; each answer depends on the rows, the request and the context.
 */
import {
  isTimeDimension,
  type MetricAnswer,
  type MetricBucket,
  type MetricGroup,
  type MetricRequest,
  type PreviousPeriod,
  type TimeDimension,
  type TimeRange,
} from '#common/insights/metrics.ts'
import { ownTimeZone, previousRange, timeBucketOf } from '#common/insights/time-buckets.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import { dayMs } from '../store/retention.ts'
import { describeCoverage } from './coverage.ts'
import { aggregationOf } from './metric-request.ts'
import {
  aggregateGroups,
  metricWhereClause,
  rowQuery,
  sumGroups,
  type Grouping,
  type GroupSums,
  type GroupTotal,
} from './metric-rows.ts'
import type { MetricDefinition } from './registry.ts'

/** What answers depend on besides the rows. */
export interface ComputeContext {
  /** Milliseconds. */
  now(): number
  retentionDays(): number
}

/**
 * `coverageRequest` lets the coverage be described for another request than the one that picks the
 * rows. Only if both are the same object can the coverage found along with the sums be used again.
 */
export function computeMetricAnswer(
  definition: MetricDefinition,
  database: InsightsDatabase,
  request: MetricRequest,
  context: ComputeContext,
  coverageRequest = request,
): MetricAnswer {
  const { id, unit, measure } = definition
  const groupBy = request.groupBy ?? []
  // Only the first time dimension is used. A second one would end up neither here nor among the
  // others.
  const time = groupBy.find(isTimeDimension)
  const others = groupBy.filter((dim) => !isTimeDimension(dim))
  // The four places are fixed, since the results are taken apart by position: total, series,
  // groups, cells. Grouping by day and task gives [], [day], [task] and [day, task]. Places that
  // aren't needed stay empty, and their results are left out of the answer.
  const groupings: Grouping[] = [[], time ? [time] : [], others, time ? [time, ...others] : []]
  const found = computeGroups(definition, database, request, request.range, groupings)
  const [totals, series, groups, cells] = found.groups
  // Without a row the value is null and not 0, so that nothing measured can be told from a sum of
  // zero.
  const [total = { value: null, n: 0 }] = totals!
  const aggregation = aggregationOf(definition, request)
  const timeZone = request.timeZone ?? ownTimeZone()
  const marks = time ? bucketMarks(time, request.range, context.now(), timeZone) : () => ({})

  // Series, groups and cells are present only if asked for. In a cell the time dimension comes
  // first, so its first value is split off as the bucket and the rest line up with the other
  // dimensions.
  return {
    id,
    unit: aggregation === 'count' || aggregation === 'distinct' ? 'count' : unit,
    value: total.value,
    aggregation,
    ...(aggregation === 'distinct' && { distinctOf: request.distinctOf ?? definition.distinctOf![0]! }),
    ...(time && { timeZone }),
    n: total.n,
    coverage: describeCoverage(
      database,
      measure,
      coverageRequest,
      coverageRequest === request ? found.coverage : undefined,
    ),
    computedAt: context.now(),
    ...(time && { series: series!.map((row) => toBucket(row, marks)) }),
    ...(others.length > 0 && { groups: groups!.map((row) => toGroup(row, others)) }),
    ...(time &&
      others.length > 0 && {
        cells: cells!.map(({ values: [bucket, ...values], ...row }) => ({
          bucket: bucket!,
          ...toGroup({ ...row, values }, others),
          ...marks(bucket!),
        })),
      }),
  }
}

/**
 * Works out the total and the series of the period before, but no groups or cells.
 */
export function computePreviousPeriod(
  definition: MetricDefinition,
  database: InsightsDatabase,
  request: MetricRequest,
  context: ComputeContext,
): PreviousPeriod {
  const timeZone = request.timeZone ?? ownTimeZone()
  const range = previousRange(request.range, timeZone)
  const time = request.groupBy?.find(isTimeDimension)
  const [totals, series] = computeGroups(definition, database, request, range, [[], time ? [time] : []]).groups
  const [total = { value: null, n: 0 }] = totals!
  const { since } = database.get<{ since: number | null }>('SELECT min(started_at) AS since FROM sessions')!
  // The period is partial if sessions only begin after its start, or if it reaches back past what
  // is kept. With 45 days kept, a period that began 60 days ago is partial. An empty table alone
  // doesn't make it so.
  const oldestKept = context.now() - context.retentionDays() * dayMs
  return {
    value: total.value,
    n: total.n,
    partial: (since !== null && since > range.from) || range.from < oldestKept,
    ...(time && { series: series!.map((row) => toBucket(row, bucketMarks(time, range, context.now(), timeZone))) }),
  }
}

/**
 * Lists the currencies among the rows that match and have a value, each once and sorted. The
 * measure must have a currency column.
 */
export function findCurrencies(definition: MetricDefinition, database: InsightsDatabase, request: MetricRequest) {
  const { measure } = definition
  const where = metricWhereClause(measure, request, request.range)
  const rows = rowQuery(measure, request, { further: { currency: measure.columns.currency! } })
  return database
    .all<{ currency: string }>(
      `SELECT DISTINCT coalesce(x.currency, '') AS currency FROM (${rows}) AS x
       WHERE ${where.sql} AND x.v IS NOT NULL ORDER BY 1`,
      where.parameters,
    )
    .map(({ currency }) => currency)
}

function computeGroups(
  definition: MetricDefinition,
  database: InsightsDatabase,
  request: MetricRequest,
  range: TimeRange,
  groupings: Grouping[],
): GroupSums {
  // Only sums can bring coverage along. For other aggregations it stays undefined and is worked
  // out separately.
  const aggregation = aggregationOf(definition, request)
  return aggregation === 'sum'
    ? sumGroups(database, definition.measure, request, range, groupings)
    : { groups: aggregateGroups(database, definition.measure, request, range, groupings, aggregation) }
}

type BucketMarks = (bucket: string) => Pick<MetricBucket, 'incomplete'>

/**
 * Takes the first value alone, so it fits rows grouped by time and nothing else.
 */
const toBucket = ({ values: [bucket], value, n }: GroupTotal, marks: BucketMarks): MetricBucket => ({
  bucket: bucket!,
  value,
  n,
  ...marks(bucket!),
})

/** Makes a group of an answer. It names the values singly, too, since one may contain the sign that joins them. */
const toGroup = ({ values, value, n }: GroupTotal, dims: readonly string[]): MetricGroup => ({
  key: values.join('|'),
  value,
  n,
  parts: values.map((label, index) => ({ dim: dims[index]!, label })),
})

/** Marks the buckets that aren't over yet, or that the range cuts. */
function bucketMarks(unit: TimeDimension, { from, to }: TimeRange, now: number, timeZone: string): BucketMarks {
  const bucketOf = (time: number) => timeBucketOf(unit, time, timeZone)
  const first = bucketOf(from)
  // The end of the range is exclusive. A range that ends at midnight would otherwise seem to reach
  // into the next day.
  const last = bucketOf(to - 1)
  // The current bucket is in the set even if the range doesn't include it, which has no effect, as
  // only buckets of the answer are looked up.
  const incomplete = new Set([bucketOf(now).key])
  // If the millisecond before the range falls into the same bucket, the range begins inside it. By
  // day, a range from 10:00 cuts its first day, and one from midnight doesn't.
  if (bucketOf(from - 1).key === first.key) incomplete.add(first.key)
  if (last.end > to) incomplete.add(last.key)
  return (bucket) => (incomplete.has(bucket) ? { incomplete: true } : {})
}
