/** How pages and tools ask for measures of what agents did, and what they get. Times are milliseconds. */

export const timeDimensions = ['day', 'week', 'month', 'hour'] as const
export type TimeDimension = (typeof timeDimensions)[number]

export function isTimeDimension(dimension: string): dimension is TimeDimension {
  return (timeDimensions as readonly string[]).includes(dimension)
}

/** `to` is no part of the range. */
export interface TimeRange {
  from: number
  to: number
}

/** `median` takes the middle value; every other one says what it does. */
export type MetricAggregation = 'sum' | 'count' | 'distinct' | 'max' | 'p90' | 'median'

export interface MetricRequest {
  id: string
  range: TimeRange
  groupBy?: string[]
  /** The values that count, by dimension. An empty list filters nothing. */
  filters?: Record<string, string | string[]>
  /** Answers also for the time just before the range. */
  compare?: 'previous'
  aggregation?: MetricAggregation
  /** Which values `distinct` counts. */
  distinctOf?: string
  /** The time zone whose days and hours are counted; that of the back end's machine when absent or unknown there. */
  timeZone?: string
}

export type MetricUnit = 'count' | 'ms' | 'tokens' | 'money' | 'chars' | 'percent'

/** What can be asked of a metric. */
export interface MetricDescriptor {
  id: string
  unit: MetricUnit
  /** The dimensions by which the metric may be grouped and filtered. */
  dims: string[]
  /** The dimensions that take rows apart, so that they can be grouped by but not filtered on. */
  splitOnly?: string[]
  /** The first one is the default. Absent: only `sum`. */
  aggregations?: MetricAggregation[]
  /** The values that `distinct` can count. The first one is the default. */
  distinctOf?: string[]
}

export interface MetricGroup {
  /** The values of the dimensions in the order asked for, joined by `|`; a missing value is the empty text. */
  key: string
  value: number | null
  n: number
  label?: string
  parts?: MetricKeyPart[]
}

export interface MetricKeyPart {
  dim: string
  label: string
  /** What the key names is gone. */
  deleted?: true
  deletedAt?: number
}

export interface MetricBucket {
  bucket: string
  value: number | null
  n: number
  /** The bucket is not over yet, or reaches over an end of the range. */
  incomplete?: true
}

export type MetricCell = MetricGroup & MetricBucket

/** How complete the data behind an answer are. */
export interface MetricCoverage {
  partial: boolean
  rows: number
  /** Rows that were attributed by a guess. */
  approxRows: number
  notes: string[]
  adapters: AdapterCoverage[]
  /** When the data begin. */
  since: number | null
}

export interface AdapterCoverage {
  adapterId: string
  status: 'full' | 'partial' | 'none'
  reason?: string
  rows: number
  /** Rows without a value. */
  noValue: number
}

export interface PreviousPeriod {
  value: number | null
  n: number
  /** Not all of the earlier time is in the data. */
  partial: boolean
  series?: MetricBucket[]
}

export interface MetricAnswer {
  id: string
  unit: MetricUnit
  /** Over the whole range; null when nothing lies in it. */
  value: number | null
  aggregation: MetricAggregation
  distinctOf?: string
  /** The zone in which the buckets were cut. */
  timeZone?: string
  n: number
  coverage: MetricCoverage
  computedAt: number
  series?: MetricBucket[]
  groups?: MetricGroup[]
  cells?: MetricCell[]
  /** The codes of the currencies of amounts of money, sorted. An agent may leave its currency unnamed (''). */
  currencies?: string[]
  previous?: PreviousPeriod
}
