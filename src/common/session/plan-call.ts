import { fileEditOfToolInput, type FileEdit } from '#common/agents/tool-input.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { ToolCallUpdate } from './acp.ts'
import type { SessionUpdate } from './updates.ts'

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

/** A turn that ends settles what was running in it. */
export const endsToolCalls = ({ type }: SessionUpdate): boolean =>
  type === 'turn_complete' || type === 'turn_closed' || type === 'error'
