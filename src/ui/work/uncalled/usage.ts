import { useQueries, type UseQueryResult } from '@tanstack/react-query'
import type { UsageResult } from '#common/agents/usage.ts'
import type { TimeDimension } from '#common/insights/metrics.ts'
import { ownTimeZone } from '#common/insights/time-buckets.ts'
import { instantOfWallClock } from '#common/schedules/time-zones.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { agentUsageQuery, type UsagePair } from '../usage/use-agent-usage.ts'

/** For charts and lists of the usage of several accounts. */

type Usage = UseQueryResult<UsageResult> | null

/** The usage of several accounts; null for an account that wasn't asked for. */
export function useAgentUsageByAccount(
  pairs: readonly UsagePair[],
  enabled: boolean,
): (adapterId: string, accountId: string | null) => Usage {
  const client = useBackendClient()
  const answers = useQueries({
    queries: pairs.map(({ accountId, adapterId }) => ({
      ...agentUsageQuery(client, adapterId, accountId),
      enabled: enabled && adapterId !== '',
    })),
  })
  return (adapterId, accountId) =>
    answers[pairs.findIndex((pair) => pair.adapterId === adapterId && pair.accountId === accountId)] ?? null
}

/** The usage of several accounts of one agent. */
export function useAgentUsageForAccounts(
  adapterId: string,
  accountIds: readonly (string | null)[],
  enabled: boolean,
): (accountId: string | null) => Usage {
  const usageOf = useAgentUsageByAccount(
    accountIds.map((accountId) => ({ adapterId, accountId })),
    enabled,
  )
  return (accountId) => usageOf(adapterId, accountId)
}

interface BucketMask {
  unit: TimeDimension
  /** When measuring began, in milliseconds. */
  dataStart: number | null
  /** A first bucket that begins before this time, in milliseconds, is incomplete. */
  floor?: number
  timeZone?: string
}

/** Replaces rows for which nothing was measured by null, so that a chart shows a gap instead of zero. */
export function maskBucketRows<Row>(
  rows: readonly Row[],
  keys: readonly string[],
  { unit, dataStart, floor, timeZone = ownTimeZone() }: BucketMask,
): (Row | null)[] {
  const isMasked = (key: string, isFirst: boolean): boolean => {
    const [year = 0, month = 1, day = 1] = key.split(' ')[0]!.split('-').map(Number)
    const firstDay = unit === 'month' ? 1 : day
    const midnight = (months: number, days: number) =>
      instantOfWallClock(timeZone, Date.UTC(year, month - 1 + months, firstDay + days))
    if (isFirst && floor !== undefined && midnight(0, 0) < floor) return true
    const end = unit === 'month' ? midnight(1, 0) : midnight(0, unit === 'week' ? 7 : 1)
    return dataStart !== null && end <= dataStart
  }
  return rows.map((row, index) => (isMasked(keys[index] ?? '', index === 0) ? null : row))
}

/** Words of a label that don't tell which model is meant. */
const genericTokens = new Set(['model', 'models', 'all', 'latest', 'default', 'preview'])
const genericScore = 1

const tokensOf = (text: string): string[] => text.toLowerCase().match(/[a-z]+|\d+(?:\.\d+)*/g) ?? []
const maker = 'claude'
const withoutMaker = (tokens: readonly string[]) => (tokens[0] === maker ? tokens.slice(1) : tokens)

/** Whether all words of the label stand in the model's name, in their order. */
function isNamedBy(tokens: readonly string[], model: readonly string[]): boolean {
  let place = -1
  return tokens.every((token) => (place = model.indexOf(token, place + 1)) !== -1)
}

/** How well the label of a usage window, such as "Opus & Sonnet · weekly", names a model; 0 for another one. */
export function scoreModelLabelMatch(label: string, model: { name: string; id: string } | undefined): number {
  if (!model) return 0
  const names = [model.name, model.id].map(tokensOf)
  const scores = label
    .split(' · ')[0]!
    .split('&')
    .map((alternative) => {
      const whole = tokensOf(alternative)
      const tokens = whole.length > 1 ? withoutMaker(whole) : whole
      if (tokens.length === 0) return 0
      const isMatch = names.some((name) => isNamedBy(whole, name) || isNamedBy(tokens, withoutMaker(name)))
      if (!isMatch) return 0
      return tokens.every((token) => genericTokens.has(token)) ? genericScore : tokens.length
    })
  return Math.max(0, ...scores)
}
