import { useQuery } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useSessionStream } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { useSessionFacts } from '../session-record.ts'

/** `none`: the person can read the agent's plans, but not answer them. */
export type PlanReviewLevel = 'none' | 'review'

const agentOf = ({ adapterId, strategy }: SessionRecord) => ({ adapterId, strategy })

/**
 * What the session's agent reports about reviewing plans; undefined for one in a terminal, which shows its plans
 * itself.
 */
export function usePlanReviewSupport(sessionId: string): unknown {
  const session = useSessionFacts(sessionId, agentOf)
  const { data: adapters } = useQuery(agentsQuery(useBackendClient()))
  return session?.strategy === 'acp' ? adapters?.find(({ id }) => id === session.adapterId)?.planReview : undefined
}

export const planReviewLevel = (support: unknown): PlanReviewLevel => (support ? 'review' : 'none')

/** Whether the person can review a plan of this session now. */
export function usePlanReviewAvailable(sessionId: string): boolean {
  const support = usePlanReviewSupport(sessionId)
  const hasSource = useSessionFacts(sessionId, ({ planSourceId }) => planSourceId !== undefined) ?? false
  const { data: hasPlan = false } = useSessionStream(sessionId, ({ plans }) => plans.length > 0, { enabled: false })
  return (hasSource || hasPlan) && planReviewLevel(support) !== 'none'
}
