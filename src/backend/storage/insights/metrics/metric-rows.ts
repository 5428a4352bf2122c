import { isTimeDimension, type MetricRequest, type TimeDimension, type TimeRange } from '#common/insights/metrics.ts'
import { timeBucketOf } from '#common/insights/time-buckets.ts'
import type { SqliteValue } from '#backend/storage/sqlite.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { MetricSpec } from './definitions.ts'
import { dimensionFilters } from './metric-request.ts'
import { sourceRows, type RowColumns } from './row-queries.ts'

/** A part of a query, with the values of its parameters. */
export interface SqlPart {
  sql: string
  parameters: SqliteValue[]
}

export function metricWhereClause(
  { columns, defaultKind }: Partial<Pick<MetricSpec, 'columns' | 'defaultKind'>>,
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

/** The value of a dimension as it stands in the key of a group. Names of dimensions come from the metric itself. */
export function dimensionKey(dimension: string, time = 'x.at'): string {
  return isTimeDimension(dimension)
    ? `time_bucket('${dimension}', ${time})`
    : `coalesce(CAST(x.${dimension} AS TEXT), '')`
}

/** The query for the rows of a metric, with the columns that the request needs. */
export function rowQuery(
  spec: MetricSpec,
  request: MetricRequest,
  { further = {}, withUnion = true }: { further?: RowColumns; withUnion?: boolean } = {},
): string {
  const { source, union, splits = {} } = spec
  const groupBy = request.groupBy ?? []
  const asked = new Set([...groupBy, ...dimensionFilters(request).map(([name]) => name)])
  const dims = [...asked].filter((name) => !isTimeDimension(name))
  const names = [...dims, ...Object.keys(further)]
  const used = groupBy.flatMap((name) => (Object.hasOwn(splits, name) ? [splits[name]!] : []))
  const rows = sourceRows(
    { ...source, from: [source.from, ...used.map(({ join }) => join)].join(' ') },
    { ...spec.dims, ...spec.columns, ...further, ...Object.assign({}, ...used.map(({ columns }) => columns)) },
    names,
    spec.where,
  )
  return union && withUnion ? union(rows, names) : rows
}

/** What one group of rows comes to. */
export interface GroupTotal {
  /** Of the dimensions, in the order of the grouping. */
  values: string[]
  value: number | null
  n: number
}

/** The groupings of an answer, each a list of dimensions; the empty list is the total. */
export type Grouping = readonly string[]

/** Sums that can be added up further: rows alike in all dimensions that were asked for. */
interface PartialSum {
  keys: Record<string, string>
  value: number | null
  n: number
  /** How many of the rows count here for the first time: a span counts in each bucket, but once in the total. */
  begun: number
}

/** One pass over the rows serves all groupings. */
export function sumGroups(
  database: InsightsDatabase,
  spec: MetricSpec,
  request: MetricRequest,
  range: TimeRange,
  groupings: readonly Grouping[],
): GroupTotal[][] {
  const dims = [...new Set(groupings.flat())]
  const sums = spec.spans
    ? spanSums(database, spec, request, range, dims)
    : pointSums(database, spec, request, range, dims)
  return groupings.map((grouping) => {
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
}

function pointSums(
  database: InsightsDatabase,
  spec: MetricSpec,
  request: MetricRequest,
  range: TimeRange,
  dims: string[],
): PartialSum[] {
  const where = metricWhereClause(spec, request, range)
  const keys = dims.map((dim, index) => `${dimensionKey(dim, timeColumn(spec.columns))} AS d${index}, `).join('')
  const groups = dims.map((_, index) => `d${index}`).join(', ')
  return database
    .all<Record<string, string> & { value: number | null; n: number }>(
      `SELECT ${keys} sum(x.v) AS value, count(*) AS n FROM (${rowQuery(spec, request)}) AS x WHERE ${where.sql}
       ${groups && `GROUP BY ${groups}`}`,
      where.parameters,
    )
    .filter(({ n }) => n > 0)
    .map(({ value, n, ...row }) => ({ keys: keysOf(dims, row), value, n, begun: n }))
}

/** Cuts each span at the ends of the range, and at those of the buckets. */
function spanSums(
  database: InsightsDatabase,
  spec: MetricSpec,
  request: MetricRequest,
  range: TimeRange,
  dims: string[],
): PartialSum[] {
  const unit = dims.find(isTimeDimension)
  const others = dims.filter((dim) => dim !== unit)
  const where = metricWhereClause(spec, request, range, true)
  const keys = others.map((dim, index) => `${dimensionKey(dim)} AS d${index}, `).join('')
  const rows = database.all<Record<string, string> & { fromAt: number; toAt: number }>(
    `SELECT ${keys} x.from_at AS fromAt, x.to_at AS toAt FROM (${rowQuery(spec, request)}) AS x WHERE ${where.sql}`,
    where.parameters,
  )
  const sums = new Map<string, PartialSum>()
  for (const { fromAt, toAt, ...row } of rows) {
    const ofRow = keysOf(others, row)
    const begin = Math.max(fromAt, range.from)
    for (const { bucket, ms, at } of cutSpan(begin, Math.min(toAt, range.to), unit)) {
      const allKeys = unit ? { ...ofRow, [unit]: bucket } : ofRow
      const id = JSON.stringify(allKeys)
      const sum = sums.get(id) ?? { keys: allKeys, value: 0, n: 0, begun: 0 }
      sums.set(id, sum)
      sum.value! += ms
      sum.n += 1
      if (at === begin) sum.begun += 1
    }
  }
  return [...sums.values()]
}

function* cutSpan(from: number, to: number, unit: TimeDimension | undefined) {
  for (let at = from; at < to;) {
    const { key, end } = unit ? timeBucketOf(unit, at) : { key: '', end: to }
    const next = Math.min(end, to)
    yield { bucket: key, ms: next - at, at }
    at = next
  }
}

/** The aggregations that need every single value. */
export function aggregateGroups(
  database: InsightsDatabase,
  spec: MetricSpec,
  request: MetricRequest,
  range: TimeRange,
  groupings: readonly Grouping[],
  aggregation: 'count' | 'distinct' | 'max' | 'p90' | 'median',
): GroupTotal[][] {
  const dims = [...new Set(groupings.flat())]
  const counted = request.distinctOf ?? Object.keys(spec.distinctOf ?? {})[0]!
  const further = aggregation === 'distinct' ? { counted_value: spec.distinctOf![counted]! } : undefined
  const value = further ? 'x.counted_value' : 'x.v'
  const where = metricWhereClause(spec, request, range)
  const keys = dims.map((dim, index) => `${dimensionKey(dim, timeColumn(spec.columns))} AS d${index}, `).join('')
  const rows = database.all<Record<string, string> & { value: string | number }>(
    `SELECT ${keys} ${value} AS value FROM (${rowQuery(spec, request, { further })}) AS x
     WHERE ${where.sql} AND ${value} IS NOT NULL`,
    where.parameters,
  )
  return groupings.map((grouping) => {
    const places = grouping.map((dim) => `d${dims.indexOf(dim)}`)
    const groups = Map.groupBy(rows, (row) => JSON.stringify(places.map((place) => row[place])))
    const totals = [...groups].map(([id, found]) => ({
      values: JSON.parse(id) as string[],
      value: aggregate(
        found.map((row) => row.value),
        aggregation,
      ),
      n: found.length,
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

/** Between two values it takes what lies between them. */
export function quantile(sorted: readonly number[], share: number): number {
  const place = (sorted.length - 1) * share
  const below = sorted[Math.floor(place)]!
  const above = sorted[Math.ceil(place)]!
  return below + (above - below) * (place - Math.floor(place))
}

const keysOf = (dims: readonly string[], row: Record<string, string>) =>
  Object.fromEntries(dims.map((dim, index) => [dim, row[`d${index}`]!]))

/** Buckets as time goes, other groups from the largest to the smallest. */
function order(totals: GroupTotal[], grouping: Grouping): GroupTotal[] {
  const byKey = (one: GroupTotal, other: GroupTotal) => (one.values.join('|') < other.values.join('|') ? -1 : 1)
  if (grouping.some(isTimeDimension)) return totals.toSorted(byKey)
  return totals.toSorted((one, other) => (other.value ?? -1) - (one.value ?? -1) || byKey(one, other))
}
