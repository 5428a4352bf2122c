import type { MetricAggregation, MetricDescriptor, MetricRequest, TimeRange } from './metrics.ts'

/** One figure or chart of a view, with what it fixes for itself. */
export interface InsightsCard {
  id: string
  /** One value for each dimension. */
  filters?: Record<string, string>
  groupBy?: string[]
  compare?: boolean
  aggregation?: MetricAggregation
}

/** What the person looks at, the same for all cards of a view. */
export interface InsightsQuery {
  range: TimeRange
  filters?: Record<string, string | string[]>
  timeZone?: string
}

export interface InsightsCardPlan {
  /** Null when the card has nothing to show under the view's filters. */
  request: MetricRequest | null
  /** The view's filters that the metric does not know. */
  dropped: string[]
}

export function buildInsightsQueryRequest(
  card: InsightsCard,
  descriptor: Pick<MetricDescriptor, 'dims'>,
  view: InsightsQuery,
): InsightsCardPlan {
  const filters: Record<string, string[]> = {}
  const dropped: string[] = []
  for (const [name, value] of Object.entries(view.filters ?? {})) {
    const values = [value].flat()
    if (values.length === 0) continue
    if (descriptor.dims.includes(name)) filters[name] = values
    else dropped.push(name)
  }
  for (const [name, value] of Object.entries(card.filters ?? {})) {
    if (filters[name] && !filters[name].includes(value)) return { request: null, dropped }
    filters[name] = [value]
  }
  const { id, groupBy, compare, aggregation } = card
  return {
    request: {
      id,
      range: view.range,
      ...(groupBy && { groupBy }),
      ...(Object.keys(filters).length > 0 && { filters }),
      ...(compare && { compare: 'previous' }),
      ...(aggregation && { aggregation }),
      ...(view.timeZone && { timeZone: view.timeZone }),
    },
    dropped,
  }
}
