import { isTimeDimension, type MetricRequest, type TimeDimension, type TimeRange } from '#common/insights/metrics.ts'
import { ownTimeZone, timeBucketOf } from '#common/insights/time-buckets.ts'
import type { SqliteValue } from '#backend/storage/sqlite.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { Measure } from './measures.ts'
import { lengthOf, readIntervals, type Interval } from '../folding/work-times.ts'
import { dimensionFilters } from './metric-request.ts'
import { sourceRows, type RowColumns } from './row-queries.ts'

/** A part of a query, with the values of its parameters. */
export interface SqlPart {
  sql: string
  parameters: SqliteValue[]
}

export function metricWhereClause(
  { columns, defaultKind }: Partial<Pick<Measure, 'columns' | 'defaultKind'>>,
  request: MetricRequest,
  range: TimeRange,
  spans = false,
): SqlPart {
  const time = timeColumn(columns)
  const conditions = spans ? ['x.to_at > ?', 'x.from_at < ?'] : [`${time} >= ?`, `${time} < ?`]
  const parameters: SqliteValue[] = [range.from, range.to]
  for (const [dimension, values] of dimensionFilters(request)) {
    if (values.length === 0) continue
    conditions.push(`${dimensionKey(dimension, time)} IN (SELECT value FROM json_each(?))`)
    parameters.push(JSON.stringify(values))
  }
  const asksForKind = [...(request.groupBy ?? []), ...Object.keys(request.filters ?? {})].includes('kind')
  if (defaultKind && !asksForKind) {
    conditions.push('x.kind = ?')
    parameters.push(defaultKind)
  }
  return { sql: conditions.join(' AND '), parameters }
}

const timeColumn = (columns: RowColumns = {}) => (columns.clock ? 'x.clock' : 'x.at')

/**
 * Times are grouped by quarters of an hour, because every time zone differs from others by some of them. So each bucket
 * begins with a new quarter.
 */
const quarterMs = 15 * 60_000

/**
 * The SQL expression for the value of a dimension; for times the quarter of an hour. Names of dimensions come from the
 * metric itself.
 */
function dimensionKey(dimension: string, time = 'x.at'): string {
  return isTimeDimension(dimension) ? `${time} / ${quarterMs}` : `coalesce(CAST(x.${dimension} AS TEXT), '')`
}

export interface RowQueryOptions {
  /** Columns to read besides the time, value and dimensions. */
  columns?: string[]
  /** Expressions for columns that only this query has. */
  further?: RowColumns
  withUnion?: boolean
}

/**
 * The query for the rows of a metric. It reads only the columns that the request needs, since some of them cost a join.
 */
export function rowQuery(
  measure: Measure,
  request: MetricRequest,
  { columns = [], further = {}, withUnion = true }: RowQueryOptions = {},
): string {
  const { source, union, splits = {}, parts = {} } = measure
  const groupBy = request.groupBy ?? []
  const asked = [...groupBy, ...dimensionFilters(request).map(([name]) => name)].filter(
    (name) => !isTimeDimension(name),
  )
  const used = groupBy.flatMap((name) => (Object.hasOwn(splits, name) ? [splits[name]!] : []))
  const own = ['clock', 'kind', 'from_at', 'to_at', 'intervals'].filter((name) => measure.columns[name])
  const names = [...new Set(['at', 'v', ...own, ...asked, ...columns, ...Object.keys(further)])]
  const wholes = Object.fromEntries(Object.entries(parts).map(([name, { column }]) => [name, column]))
  const rows = sourceRows(
    { ...source, from: [source.from, ...used.map(({ join }) => join)].join(' ') },
    {
      ...measure.dims,
      ...wholes,
      ...measure.columns,
      ...further,
      ...Object.assign({}, ...used.map((split) => split.columns)),
    },
    names,
    measure.where,
  )
  return union && withUnion ? union(rows, names) : rows
}

/** The sum of one group of rows. */
export interface GroupTotal {
  /** The values of the dimensions, in the order of the grouping. */
  values: string[]
  value: number | null
  n: number
}

/** The groupings of an answer, each a list of dimensions; the empty list is the total. */
export type Grouping = readonly string[]

/** The sum of all rows with the same values in all requested dimensions, from which the groupings are added up. */
interface PartialSum {
  keys: DimensionValues
  value: number | null
  n: number
  /**
   * How many of the rows begin in this bucket. A span counts in each bucket that it touches, but only once in the
   * total.
   */
  begun: number
}

type DimensionValues = Record<string, string>

/** How complete the rows of one agent are. */
export interface AdapterRows {
  adapter: string | null
  rows: number
  gaps: number
  approx: number
  transcript: number
  since: number | null
  noValue: number
}

export const coverageColumns = ['adapter', 'gap', 'approx', 'transcript', 'since_at']
export const coverageSums = `x.adapter AS adapter, count(*) AS rows, coalesce(sum(x.gap), 0) AS gaps,
  coalesce(sum(x.approx), 0) AS approx, coalesce(sum(x.transcript), 0) AS transcript, min(x.since_at) AS since,
  count(*) - count(x.v) AS noValue`

export interface GroupSums {
  groups: GroupTotal[][]
  /** How complete the rows of each agent are; absent when the rows of this pass don't tell. */
  coverage?: AdapterRows[]
}

/** Adds up the rows for all groupings in one pass. */
export function sumGroups(
  database: InsightsDatabase,
  measure: Measure,
  request: MetricRequest,
  range: TimeRange,
  groupings: readonly Grouping[],
): GroupSums {
  const dims = [...new Set(groupings.flat())]
  const { sums, coverage } = measure.spans
    ? { sums: spanSums(database, measure, request, range, dims) }
    : pointSums(database, measure, request, range, dims)
  const groups = groupings.map((grouping) => {
    const isTimed = grouping.some(isTimeDimension)
    const totals = new Map<string, GroupTotal>()
    for (const { keys, value, n, begun } of sums) {
      const values = grouping.map((dim) => keys[dim]!)
      const id = JSON.stringify(values)
      const total = totals.get(id) ?? { values, value: null, n: 0 }
      totals.set(id, total)
      if (value !== null) total.value = (total.value ?? 0) + value
      total.n += isTimed ? n : begun
    }
    return order([...totals.values()], grouping)
  })
  return { groups, coverage }
}

function pointSums(
  database: InsightsDatabase,
  measure: Measure,
  request: MetricRequest,
  range: TimeRange,
  dims: string[],
): { sums: PartialSum[]; coverage?: AdapterRows[] } {
  // A union and a split add rows that say nothing about how complete the others are.
  const tellsCoverage = !measure.union && !dims.some((dim) => Object.hasOwn(measure.splits ?? {}, dim))
  const where = metricWhereClause(measure, request, range)
  const groups = [...dims.map((_, index) => `d${index}`), ...(tellsCoverage ? ['x.adapter'] : [])].join(', ')
  const rows = database.all<DimensionValues & AdapterRows & { value: number | null }>(
    `SELECT ${keyColumns(dims, measure)} sum(x.v) AS value, ${tellsCoverage ? coverageSums : 'count(*) AS rows'}
     FROM (${rowQuery(measure, request, { columns: tellsCoverage ? coverageColumns : [] })}) AS x
     WHERE ${where.sql} ${groups && `GROUP BY ${groups}`}`,
    where.parameters,
  )
  const found = rows.filter((row) => row.rows > 0)
  const timeZone = request.timeZone ?? ownTimeZone()
  return {
    sums: found.flatMap((row) =>
      valuesOf(dims, row, measure, timeZone).map((keys) => ({ keys, value: row.value, n: row.rows, begun: row.rows })),
    ),
    ...(tellsCoverage && { coverage: addUp(found) }),
  }
}

function addUp(rows: readonly AdapterRows[]): AdapterRows[] {
  const byAdapter = new Map<string | null, AdapterRows>()
  for (const { adapter, since, ...counts } of rows) {
    const sum = byAdapter.get(adapter)
    if (!sum) {
      byAdapter.set(adapter, { adapter, since, ...counts })
      continue
    }
    for (const member of ['rows', 'gaps', 'approx', 'transcript', 'noValue'] as const) sum[member] += counts[member]
    if (since !== null) sum.since = Math.min(sum.since ?? since, since)
  }
  return [...byAdapter.values()].toSorted((one, other) => ((one.adapter ?? '') < (other.adapter ?? '') ? -1 : 1))
}

/** Sums of spans, which are cut at the ends of the range and of the buckets. */
function spanSums(
  database: InsightsDatabase,
  measure: Measure,
  request: MetricRequest,
  range: TimeRange,
  dims: string[],
): PartialSum[] {
  const unit = dims.find(isTimeDimension)
  const others = dims.filter((dim) => dim !== unit)
  const where = metricWhereClause(measure, request, range, true)
  const intervals = measure.columns.intervals ? 'x.intervals' : 'NULL'
  const rows = database.all<DimensionValues & SpanRow>(
    `SELECT ${keyColumns(others, measure)} x.from_at AS fromAt, x.to_at AS toAt, x.v AS value, ${intervals} AS intervals
     FROM (${rowQuery(measure, request)}) AS x WHERE ${where.sql}`,
    where.parameters,
  )
  const timeZone = request.timeZone ?? ownTimeZone()
  const sums = new Map<string, PartialSum>()
  for (const row of rows) {
    const pieces = shareOut(row, range, unit, timeZone)
    for (const ofRow of valuesOf(others, row, measure, timeZone)) {
      for (const [index, [bucket, ms]] of pieces.entries()) {
        const keys = unit ? { ...ofRow, [unit]: bucket } : ofRow
        const id = JSON.stringify(keys)
        const sum = sums.get(id) ?? { keys, value: 0, n: 0, begun: 0 }
        sums.set(id, sum)
        sum.value! += ms
        sum.n += 1
        if (index === 0) sum.begun += 1
      }
    }
  }
  return [...sums.values()]
}

interface SpanRow {
  fromAt: number
  toAt: number
  value: number | null
  /** The working times within the span as JSON. Null when it has no pauses, or when nobody knows where they lie. */
  intervals: string | null
}

/** How much of a span lies in each bucket, in the order of the buckets. */
function shareOut(row: SpanRow, range: TimeRange, unit: TimeDimension | undefined, timeZone: string) {
  const whole: Interval[] = [[row.fromAt, row.toAt]]
  const intervals = row.intervals === null ? whole : readIntervals(row.intervals)
  // Of rows from an earlier version only the length of the pauses is known.
  const share = row.intervals === null && row.value !== null ? row.value / lengthOf(whole) : 1
  const shares = new Map<string, number>()
  for (const [from, to] of intervals) {
    const last = Math.min(to, range.to)
    for (let at = Math.max(from, range.from); at < last;) {
      const { key, end } = unit ? timeBucketOf(unit, at, timeZone) : { key: '', end: last }
      const next = Math.min(end, last)
      shares.set(key, (shares.get(key) ?? 0) + (next - at) * share)
      at = next
    }
  }
  return [...shares]
}

/** Computes the aggregations that need every single value, such as a median. */
export function aggregateGroups(
  database: InsightsDatabase,
  measure: Measure,
  request: MetricRequest,
  range: TimeRange,
  groupings: readonly Grouping[],
  aggregation: 'count' | 'distinct' | 'max' | 'p90' | 'median',
): GroupTotal[][] {
  const dims = [...new Set(groupings.flat())]
  const counted = request.distinctOf ?? Object.keys(measure.distinctOf ?? {})[0]!
  const further = aggregation === 'distinct' ? { counted_value: measure.distinctOf![counted]! } : undefined
  const value = further ? 'x.counted_value' : 'x.v'
  const where = metricWhereClause(measure, request, range)
  const found = database.all<DimensionValues & { value: string | number }>(
    `SELECT ${keyColumns(dims, measure)} ${value} AS value FROM (${rowQuery(measure, request, { further })}) AS x
     WHERE ${where.sql} AND ${value} IS NOT NULL`,
    where.parameters,
  )
  const timeZone = request.timeZone ?? ownTimeZone()
  const rows = found.flatMap((row) =>
    valuesOf(dims, row, measure, timeZone).map((keys) => ({ keys, value: row.value })),
  )
  return groupings.map((grouping) => {
    const groups = Map.groupBy(rows, ({ keys }) => JSON.stringify(grouping.map((dim) => keys[dim])))
    const totals = [...groups].map(([id, members]) => ({
      values: JSON.parse(id) as string[],
      value: aggregate(
        members.map((row) => row.value),
        aggregation,
      ),
      n: members.length,
    }))
    return order(totals, grouping)
  })
}

function aggregate(values: (string | number)[], aggregation: 'count' | 'distinct' | 'max' | 'p90' | 'median'): number {
  if (aggregation === 'count') return values.length
  if (aggregation === 'distinct') return new Set(values).size
  const sorted = values.map(Number).toSorted((one, other) => one - other)
  return quantile(sorted, { max: 1, p90: 0.9, median: 0.5 }[aggregation])
}

/** The value below which this share of the sorted values lies, interpolated between two of them. */
function quantile(sorted: readonly number[], share: number): number {
  const place = (sorted.length - 1) * share
  const below = sorted[Math.floor(place)]!
  const above = sorted[Math.ceil(place)]!
  return below + (above - below) * (place - Math.floor(place))
}

/** Selects the dimensions of a row as `d0`, `d1` and so on. */
const keyColumns = (dims: readonly string[], { columns }: Measure) =>
  dims.map((dim, index) => `${dimensionKey(dim, timeColumn(columns))} AS d${index}, `).join('')

/** The values that a row counts for: one set, or one for each part of a value that stands for several. */
function valuesOf(
  dims: readonly string[],
  row: DimensionValues,
  { parts = {} }: Measure,
  timeZone: string,
): DimensionValues[] {
  let found: DimensionValues[] = [{}]
  for (const [index, dim] of dims.entries()) {
    const value = row[`d${index}`]!
    let all = [value]
    if (isTimeDimension(dim)) all = [timeBucketOf(dim, Number(value) * quarterMs, timeZone).key]
    else if (Object.hasOwn(parts, dim)) all = parts[dim]!.of(value)
    found = found.flatMap((values) => all.map((part) => ({ ...values, [dim]: part })))
  }
  return found
}

/** Sorts groups: buckets by time, others from the largest to the smallest. */
function order(totals: GroupTotal[], grouping: Grouping): GroupTotal[] {
  const byKey = (one: GroupTotal, other: GroupTotal) => (one.values.join('|') < other.values.join('|') ? -1 : 1)
  if (grouping.some(isTimeDimension)) return totals.toSorted(byKey)
  return totals.toSorted((one, other) => (other.value ?? -1) - (one.value ?? -1) || byKey(one, other))
}
