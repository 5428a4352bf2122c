/*
 * Checks metric requests in two steps: `parseMetricRequest` tests the shape of an unknown value,
 * and `validateMetricRequest` tests the result against what one metric supports. Both throw a
 * `MetricQueryError`. The second step has to come before a query is built, because names of
 * dimensions become part of the SQL text. Queries read filters through the same `dimensionFilters`
 * as the check, so both see the same ones.
 */
import { z } from 'zod'
import {
  isTimeDimension,
  type MetricAggregation,
  type MetricDescriptor,
  type MetricRequest,
} from '#common/insights/metrics.ts'
import { isTimeZone } from '#common/schedules/time-zones.ts'
import { CodedError } from '#common/server/coded-error.ts'

/** A question that the insights can't answer. The message says how to ask instead. */
export class MetricQueryError extends CodedError {
  override readonly name = 'MetricQueryError'

  constructor(message: string) {
    super('invalid_metric_request', message, { kind: 'invalid' })
  }
}

export const maxGroupBy = 4

const requestSchema = z.object({
  id: z.string(),
  range: z.object({ from: z.number(), to: z.number() }),
  groupBy: z.array(z.string()).optional(),
  filters: z.record(z.string(), z.union([z.string(), z.array(z.string())])).optional(),
  compare: z.literal('previous').optional(),
  aggregation: z.enum(['sum', 'count', 'distinct', 'max', 'p90', 'median']).optional(),
  distinctOf: z.string().optional(),
  timeZone: z.string().optional(),
})

/** Checks a request that came from a page or a tool. */
export function parseMetricRequest(value: unknown): MetricRequest {
  const { data, error } = requestSchema.safeParse(value)
  // An unknown time zone isn't refused but dropped; the sums then use `ownTimeZone()`.
  if (data) return isTimeZone(data.timeZone ?? '') ? data : { ...data, timeZone: undefined }
  // Only the first problem is reported, with its path, such as `range.from`. The path is empty
  // when the value as a whole has the wrong type.
  const [issue] = error.issues
  throw new MetricQueryError(`metric request: ${issue!.path.join('.') || 'the request'}: ${issue!.message}`)
}

export function aggregationOf({ aggregations }: MetricDescriptor, request: MetricRequest): MetricAggregation {
  return request.aggregation ?? aggregations?.[0] ?? 'sum'
}

/** Whether a filter is one for a dimension. Views also keep notes of their own among the filters, such as `@period`. */
export const isDimensionFilter = (name: string) => /^[a-z][a-z_]*$/.test(name)

/** The filters of a request: for each dimension the values that count. */
export function dimensionFilters({ filters = {} }: MetricRequest): [dimension: string, values: string[]][] {
  // A single value becomes a list of one. An empty list stays, and `metricWhereClause` skips it,
  // so it restricts nothing.
  return Object.entries(filters)
    .filter(([name]) => isDimensionFilter(name))
    .map(([name, value]) => [name, [value].flat()])
}

export function validateMetricRequest(descriptor: MetricDescriptor, request: MetricRequest): void {
  const { id, dims, splitOnly = [], aggregations = ['sum'], distinctOf = [] } = descriptor
  const refuse = (reason: string) => {
    throw new MetricQueryError(`${id}: ${reason}`)
  }
  const groupBy = request.groupBy ?? []
  const filtered = dimensionFilters(request).map(([name]) => name)

  if (groupBy.length > maxGroupBy) refuse(`group by at most ${maxGroupBy} dimensions`)
  // `spanSums` cuts spans by one unit of time only.
  if (groupBy.filter(isTimeDimension).length > 1) refuse('group by only one of day, week, month and hour')
  // The join of a split is added only for grouping, so a filter on it would find no column. This
  // comes before the check for unknown names to give the more helpful message.
  const split = filtered.find((name) => splitOnly.includes(name) || isTimeDimension(name))
  if (split) refuse(`${split} is a split, not a filter; group by it instead`)
  const unknown = [...groupBy, ...filtered].find((name) => !dims.includes(name))
  if (unknown !== undefined) {
    throw new MetricQueryError(`${id} cannot be split by '${unknown}'; it supports ${dims.join(', ')}`)
  }
  const aggregation = aggregationOf(descriptor, request)
  if (!aggregations.includes(aggregation)) {
    throw new MetricQueryError(`${id} cannot be aggregated as '${aggregation}'; it supports ${aggregations.join(', ')}`)
  }
  if (aggregation === 'distinct') {
    // The same default as in `aggregateGroups`: the first name in the list.
    const counted = request.distinctOf ?? distinctOf[0] ?? ''
    if (!distinctOf.includes(counted)) {
      throw new MetricQueryError(
        `${id} counts different values of ${distinctOf.join(', ')}; distinctOf '${counted}' is not one`,
      )
    }
  } else if (request.distinctOf !== undefined) refuse("distinctOf goes with the 'distinct' aggregation only")
  // The range includes `from` but not `to`, so equal ends would hold nothing. The negated
  // comparison also refuses NaN.
  if (!(request.range.from < request.range.to)) refuse('range.from must be before range.to')
}
