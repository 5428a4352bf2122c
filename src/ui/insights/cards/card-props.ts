/*
 * What each insights card is given: the query, and the period it covers.
 */
import type { InsightsQuery } from '#common/insights/query-request.ts'
import type { InsightsPeriod } from '../data/period.ts'

export interface CardProps {
  query: InsightsQuery
  period: InsightsPeriod
}
