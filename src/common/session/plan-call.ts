import { ownMetaKey } from '#common/agents/tool-call-meta.ts'
import { fileEditOfToolInput, type FileEdit } from '#common/agents/tool-input.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { AcpSessionUpdate, ToolCallUpdate } from './acp.ts'
import type { SessionUpdate } from './updates.ts'

type PlanUpdate = Extract<AcpSessionUpdate, { sessionUpdate: 'plan_update' }>

/** What an update of a tool call says of the session's plan. */
export interface PlanCall {
  toolCallId: string
  /** The call proposes the plan. Later updates of it need not say so again. */
  declaresPlan: boolean
  /** The file that holds the plan, where the call names one. */
  planFilePath: string | undefined
  edit: FileEdit | null
  hasFinished: boolean
}

export function readPlanCall({ toolCallId, kind, rawInput, status }: ToolCallUpdate): PlanCall {
  return {
    toolCallId,
    declaresPlan: kind === 'switch_mode',
    planFilePath: textOf(recordOf(rawInput)?.planFilePath),
    edit: fileEditOfToolInput(rawInput),
    hasFinished: status === 'completed' || status === 'failed',
  }
}

export const editsPlanFile = ({ edit }: PlanCall, planFilePath: string | null): boolean =>
  planFilePath !== null && edit?.filePath === planFilePath

/** The file that an agent names for a plan of its own, outside of any tool call. */
export const planFileOf = ({ plan }: PlanUpdate): string | undefined =>
  plan.type === 'markdown' ? textOf(plan.path) : undefined

/** A piece of a plan that the agent writes as a part of its reply. */
export function planTextOf(update: AcpSessionUpdate): { sourceId: string; text: string } | undefined {
  if (update.sessionUpdate !== 'agent_message_chunk' || update.content?.type !== 'text') return undefined
  const sourceId = textOf(recordOf(update._meta?.[ownMetaKey])?.planId)
  return sourceId === undefined ? undefined : { sourceId, text: update.content.text }
}

/** A turn that ends settles what was running in it. */
export const endsToolCalls = ({ type }: SessionUpdate): boolean =>
  type === 'turn_complete' || type === 'turn_closed' || type === 'error'
