import { hashKey, useQueries, useQuery } from '@tanstack/react-query'
import type {
  MetricAnswer,
  MetricDescriptor,
  MetricRequest,
  TimeDimension,
  TimeRange,
} from '#common/insights/metrics.ts'
import { isTimeDimension } from '#common/insights/metrics.ts'
import {
  buildInsightsQueryRequest as insightsCardPlan,
  type InsightsCard,
  type InsightsQuery,
} from '#common/insights/query-request.ts'
import { previousRange } from '#common/insights/time-buckets.ts'
import { listUsageBuckets } from '#ui/work/usage/buckets.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { alignSeries } from './series.ts'

/** What one figure or chart got of the back end. */
export interface MetricCardResult {
  result?: MetricAnswer
  /** Filters of the view that its metric doesn't know. */
  dropped: readonly string[]
  pending: boolean
  error: boolean
  /** Under the view's filters there is nothing to ask for. */
  skipped: boolean
  /** With a chart over time: its buckets, and a value for each. */
  bucket?: TimeDimension
  keys?: readonly string[]
  values?: readonly number[]
  /** The values of the earlier period, if anything was measured in it. */
  previousValues?: readonly number[]
}

const baseResult: MetricCardResult = { dropped: [], pending: false, error: false, skipped: false }
const byId = (descriptors: MetricDescriptor[]) => new Map(descriptors.map((each) => [each.id, each]))

/** What can be measured, by id. It stays the same as long as the back end runs. */
function useMetricDefinitions() {
  const { insights } = useBackendClient()
  const queryFn = () => insights.listMetrics()
  return useQuery({ queryKey: queryKeys.insightsMetricList(), queryFn, staleTime: Infinity, select: byId })
}

/** In the order of the cards. Those that ask for the same share one request. */
export function useMetricCards(cards: readonly InsightsCard[], options: InsightsQuery): MetricCardResult[] {
  const { insights } = useBackendClient()
  const { data: definitions, isError: isUnknown } = useMetricDefinitions()
  const plans = cards.map((card) => {
    const definition = definitions?.get(card.id)
    return definition && insightsCardPlan(card, definition, options)
  })
  const keyOf = (request: MetricRequest) => hashKey([request])
  const requests = [...new Map(plans.flatMap((plan) => (plan?.request ? [[keyOf(plan.request), plan.request]] : [])))]
  const answers = useQueries({
    queries: requests.map(([, request]) => ({
      queryKey: queryKeys.insightsMetricRequest(request),
      queryFn: () => insights.metric(request),
    })),
  })
  const states = new Map(requests.map(([key], index) => [key, answers[index]]))
  return cards.map((card, index) => {
    const plan = plans[index]
    // Until the definitions are there, nobody knows whether there is something to wait for.
    if (!plan) return definitions ? baseResult : { ...baseResult, pending: !isUnknown, error: isUnknown }
    const { dropped } = plan
    const state = plan.request && states.get(keyOf(plan.request))
    if (!state) return { ...baseResult, dropped, skipped: true }
    const { data: result, isPending, isError } = state
    const answered = { ...baseResult, dropped, pending: isPending, error: isError, ...(result && { result }) }
    const series = result && insightsCardSeries(card, result)
    if (!series) return answered
    const keysOf = (range: TimeRange) => listUsageBuckets(range, series.bucket, result.timeZone)
    const keys = keysOf(options.range)
    const earlier = result.previous?.series ?? []
    return {
      ...answered,
      bucket: series.bucket,
      keys,
      values: alignSeries(series.points, keys),
      ...(earlier.length > 0 && { previousValues: alignSeries(earlier, keysOf(previousRange(options.range))) }),
    }
  })
}

/** The card's figures over time, when it asked for them. */
function insightsCardSeries({ groupBy = [] }: InsightsCard, { series }: MetricAnswer) {
  const bucket = groupBy.find(isTimeDimension)
  return bucket && series ? { bucket, points: series } : undefined
}
