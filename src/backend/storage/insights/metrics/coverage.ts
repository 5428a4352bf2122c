/*
 * Reports how complete the data behind a metric are. One query counts rows and gaps per adapter,
 * or the caller passes in such counts that it already has; `describeCoverage` turns them into a
 * status per adapter, totals and notes. Measures with `ofTurns` get a second query, which looks at
 * the turns themselves instead of the measure's rows, so its counts can differ from `rows`.
 */
import type { AdapterCoverage, MetricCoverage, MetricRequest } from '#common/insights/metrics.ts'
import { insights as texts } from '#contract/messages/en/insights.ts'
import { formatMessage } from '#contract/messages/format-message.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { Measure } from './measures.ts'
import { dimensionFilters } from './metric-request.ts'
import { coverageColumns, coverageSums, metricWhereClause, rowQuery, type AdapterRows } from './metric-rows.ts'
import { sourceRows, turnRows } from './row-queries.ts'

const {
  'dashboard.insights.coverage.endInferred': endInferred,
  'dashboard.insights.coverage.incomplete': incomplete,
  'dashboard.insights.coverage.lengthUnknown': lengthUnknown,
  'dashboard.insights.coverage.startUnknown': startUnknown,
} = texts

/** How many turns there are, and how many of them lack their times. */
export interface TurnCounts {
  total: number
  missing: number
  /** How many turns have an end that was inferred. */
  derived: number
}

/** Counts how complete the turns are. `start`: a turn needs a start; `span`: it needs an end as well. */
export function turnCoverageCounts(
  database: InsightsDatabase,
  mode: 'start' | 'span',
  request: MetricRequest,
): TurnCounts {
  // Filters on dimensions that turns don't have are dropped, since the query has no such column.
  // The count then covers more turns than the filters select.
  const filters = Object.fromEntries(dimensionFilters(request).filter(([name]) => Object.hasOwn(turnRows.dims, name)))
  const ofTurns = { ...request, groupBy: [], filters }
  const where = metricWhereClause({}, ofTurns, request.range)
  // A turn without an end still has a usable length when its `intervals` are known.
  const isMissing =
    mode === 'start' ? 't.started_at IS NULL' : 't.started_at IS NULL OR (t.ended_at IS NULL AND t.intervals IS NULL)'
  const columns = { v: '1', gap: isMissing, kind: "t.end_kind = 'implicit' AND t.ended_at IS NOT NULL" }
  const { total, missing, derived } = database.get<Record<keyof TurnCounts, number | null>>(
    `SELECT count(*) AS total, sum(x.gap) AS missing, sum(x.kind) AS derived
     FROM (${sourceRows(turnRows, columns, ['at', 'gap', 'kind', ...Object.keys(filters)])}) AS x WHERE ${where.sql}`,
    where.parameters,
  )!
  // The sums are NULL when no turn matches, so they become 0.
  return { total: total ?? 0, missing: missing ?? 0, derived: derived ?? 0 }
}

export function adapterCoverageRows(
  database: InsightsDatabase,
  measure: Measure,
  request: MetricRequest,
): AdapterRows[] {
  // Splits and times would multiply or regroup the rows. `kind` stays, because without it
  // `metricWhereClause` would apply the measure's default kind although the request asks for all
  // kinds.
  const whole = { ...request, groupBy: request.groupBy?.filter((name) => name === 'kind') }
  const where = metricWhereClause(measure, whole, request.range, measure.spans)
  return database.all<AdapterRows>(
    `SELECT ${coverageSums} FROM (${rowQuery(measure, whole, { columns: coverageColumns, withUnion: false })}) AS x
     WHERE ${where.sql} GROUP BY x.adapter ORDER BY x.adapter`,
    where.parameters,
  )
}

/** Says how far the answer to a request can be trusted. The text is English, also for agents; pages translate it. */
export function describeCoverage(
  database: InsightsDatabase,
  measure: Measure,
  request: MetricRequest,
  found = adapterCoverageRows(database, measure, request),
): MetricCoverage {
  // Rows without an adapter can't be listed by name, but still count in the sums and in `since`.
  const adapters = found.filter(({ adapter }) => adapter !== null).map((row) => describeAdapter(row, measure))
  const sum = (member: 'rows' | 'approx') => found.reduce((total, row) => total + row[member], 0)
  const starts = found.map(({ since }) => since).filter((since) => since !== null)
  const turns = measure.ofTurns && turnCoverageCounts(database, measure.ofTurns, request)

  const notes: string[] = []
  if (turns?.missing) {
    const what = measure.ofTurns === 'span' ? lengthUnknown : startUnknown
    notes.push(formatMessage(what, { part: turns.missing, whole: turns.total }))
  }
  // An inferred end affects a length but not a start. It adds a note without making the answer
  // partial.
  if (turns?.derived && measure.ofTurns === 'span') {
    notes.push(formatMessage(endInferred, { part: turns.derived, whole: turns.total }))
  }
  return {
    partial: adapters.some(({ status }) => status !== 'full') || Boolean(turns?.missing),
    rows: sum('rows'),
    approxRows: sum('approx'),
    notes,
    adapters,
    since: starts.length > 0 ? Math.min(...starts) : null,
  }
}

/**
 * With 10 rows, 0 gaps give `full` even if values are absent; 10 gaps and 10 rows without a value
 * give `none`; 4 gaps and 4 such rows give `partial`, with 4 of 10 in the reason.
 */
function describeAdapter({ adapter, rows, gaps, noValue }: AdapterRows, { missing }: Measure): AdapterCoverage {
  const counts = { adapterId: adapter!, rows, noValue }
  if (gaps === 0) return { ...counts, status: 'full' }
  if (noValue === rows) return { ...counts, status: 'none', ...(missing && { reason: missing }) }
  return { ...counts, status: 'partial', reason: formatMessage(incomplete, { part: gaps, whole: rows }) }
}
