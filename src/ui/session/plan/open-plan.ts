import { createContext, useMemo } from 'react'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { usePlanReviewAvailable } from '#ui/session/transcript/requests/reviews/plan-review.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import { useSessionStream } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { openSubagentPane } from '#ui/session/view/subagents/open-pane.ts'

/** The sessions whose plan is open, each with the element that had the focus before. */
const openPlans = createPageValue<ReadonlyMap<string, Element | null>>(new Map())

/** The latest plan, which can be opened for review. */
export interface PlanOffer {
  /** The tool call that proposed the plan; null when the agent gave it in another way. */
  toolCallId: string | null
  open: () => void
}

export const PlanOfferContext = createContext<PlanOffer | null>(null)

interface OpenPlan {
  /** Null when there is no plan to review. */
  offer: PlanOffer | null
  /** The plan's text while its pane is open, else null. */
  plan: string | null
  close: () => void
}

/**
 * The latest plan and its tool call. What the agent writes into the plan's file later still belongs to the call that
 * proposed the plan.
 */
function latestPlanOf({ plans, planToolCallIds }: SessionStreamState) {
  const latest = plans.at(-1)
  return latest && { markdown: latest.markdown, toolCallId: [...planToolCallIds].at(-1) ?? null }
}

export function useOpenPlan(sessionId: string, { focusComposer }: { focusComposer: () => void }): OpenPlan {
  const isAvailable = usePlanReviewAvailable(sessionId)
  const { data } = useSessionStream(sessionId, latestPlanOf, { enabled: false })
  const isOpen = usePageValue(openPlans).has(sessionId)
  const toolCallId = isAvailable ? data?.toolCallId : undefined
  const offer = useMemo(
    () =>
      toolCallId === undefined
        ? null
        : {
            toolCallId,
            open() {
              openSubagentPane.set(sessionId, null)
              openPlans.set(new Map(openPlans.read()).set(sessionId, document.activeElement))
            },
          },
    [sessionId, toolCallId],
  )
  return {
    offer,
    plan: offer && isOpen && data ? data.markdown : null,
    close() {
      const left = new Map(openPlans.read())
      const opener = left.get(sessionId)
      left.delete(sessionId)
      openPlans.set(left)
      if (opener instanceof HTMLElement && opener.isConnected && opener !== document.body) opener.focus()
      else focusComposer()
    },
  }
}
