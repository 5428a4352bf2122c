import type { z } from 'zod'
import type { ApprovalExecutor } from '#backend/agents/sessions/approvals/approval-executor.ts'
import type { ToolAnswer } from './answers.ts'
import type { WorkspaceToolName } from './tool-names.ts'

/** Who calls a tool. This follows from the bearer token, so no argument can change it. */
export interface ToolCaller {
  callerSessionId: string
  /** The folder in which the caller works. */
  worktreePath: string
  /** `panel` for a chat of the docked assistant, which has no task. */
  callerScope: 'panel' | undefined
}

export interface ToolCall extends ToolCaller {
  /**
   * Aborted when the agent gives the call up, its session ends or Orvane is about to restart. A tool that waits then
   * answers with what it has.
   */
  signal: AbortSignal
}

/** The settings by which the person lets agents do more. */
export type ToolFeature = 'sync' | 'compose'

export interface ToolDefinition<Shape extends z.ZodRawShape = z.ZodRawShape> {
  name: WorkspaceToolName
  description: string
  /** One schema per argument, each described by a sentence that names the expected form. */
  inputSchema: Shape
  /** Whether the tool changes nothing, so that agent programs need not ask their user first. */
  readOnly?: boolean
  /** The setting that must be on for the tool to be offered. */
  feature?: ToolFeature
  /** `panel` when the tool is offered only to chats of the side panel. */
  scope?: 'panel'
  handler(args: z.output<z.ZodObject<Shape>>, call: ToolCall): ToolAnswer | Promise<ToolAnswer>
}

/** Defines a tool, and gives its handler the types of its arguments. */
export const defineTool = <Shape extends z.ZodRawShape>(tool: ToolDefinition<Shape>): ToolDefinition =>
  tool as ToolDefinition

/** The tools of one subject, with the executors of those actions that the person has to approve. */
export interface ToolFamily {
  tools: readonly ToolDefinition[]
  executors: readonly ApprovalExecutor[]
}
