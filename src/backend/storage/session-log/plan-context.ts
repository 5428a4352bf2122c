import { isToolUpdate, type ToolCallUpdate } from '#common/session/acp.ts'
import { editsPlanFile, endsToolCalls, planFileOf, planTextOf, readPlanCall } from '#common/session/plan-call.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** What is known of the session's plan at one place of its log. */
export interface PlanContext {
  /** Tool calls that propose the plan. */
  planToolCallIds: string[]
  /** Running tool calls that edit the file that holds the plan. */
  pendingPlanFileEdits: string[]
  planFilePath: string | null
}

export const noPlan: PlanContext = { planToolCallIds: [], pendingPlanFileEdits: [], planFilePath: null }

/** Updates the context with one entry. `concerned` says that the plan can't be rebuilt without that entry. */
export function followPlan(context: PlanContext, entry: SessionUpdate): { concerned: boolean; after: PlanContext } {
  if (endsToolCalls(entry)) return { concerned: false, after: { ...context, pendingPlanFileEdits: [] } }
  if (entry.type !== 'session_update') return { concerned: false, after: context }
  const { update } = entry
  if (update.sessionUpdate === 'plan_update') {
    return { concerned: true, after: { ...context, planFilePath: planFileOf(update) ?? context.planFilePath } }
  }
  if (update.sessionUpdate === 'plan_removed' || planTextOf(update)) return { concerned: true, after: context }
  if (!isToolUpdate(update)) {
    return { concerned: false, after: context }
  }
  return followToolCall(context, update)
}

function followToolCall(context: PlanContext, update: ToolCallUpdate): { concerned: boolean; after: PlanContext } {
  const { planToolCallIds, pendingPlanFileEdits, planFilePath } = context
  const call = readPlanCall(update)
  const { toolCallId: id } = call

  if (call.declaresPlan || planToolCallIds.includes(id)) {
    return {
      concerned: true,
      after: {
        ...context,
        planToolCallIds: withId(planToolCallIds, id),
        planFilePath: call.planFilePath ?? planFilePath,
      },
    }
  }

  if (!pendingPlanFileEdits.includes(id) && !editsPlanFile(call, planFilePath)) {
    return { concerned: false, after: context }
  }
  return {
    concerned: true,
    after: {
      ...context,
      pendingPlanFileEdits: call.hasFinished
        ? pendingPlanFileEdits.filter((pending) => pending !== id)
        : withId(pendingPlanFileEdits, id),
    },
  }
}

const withId = (ids: string[], id: string) => (ids.includes(id) ? ids : [...ids, id])
