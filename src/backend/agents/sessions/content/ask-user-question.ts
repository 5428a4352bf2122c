import { recordOf } from '#common/json/read.ts'
import type { ToolCall, ToolCallUpdate } from '#common/session/acp.ts'

/** A question that the agent asked through its own tool and that never reached the user, with how it ended. */
export interface LostQuestion {
  toolCallId: string
  status: string
  subagent: boolean
  decisionReasonType?: string
  decisionReason?: string
  message?: string
}

const maxTrackedCalls = 100
const finalStatuses = new Set<unknown>(['completed', 'failed', 'cancelled'])
const reportedMembers = ['decisionReasonType', 'decisionReason', 'message'] as const

/** Follows the calls of Claude Code's question tool, so that a question that got lost can be reported. */
export class AskUserQuestionTracer {
  readonly #tracked = new Map<string, { subagent: boolean; elicited: boolean }>()

  noteToolCall({ toolCallId, _meta: meta }: ToolCall): { toolCallId: string; subagent: boolean } | undefined {
    const claudeCode = recordOf(recordOf(meta)?.claudeCode)
    if (claudeCode?.toolName !== 'AskUserQuestion') return undefined
    if (this.#tracked.size >= maxTrackedCalls && !this.#tracked.has(toolCallId)) {
      this.#tracked.delete(this.#tracked.keys().next().value!)
    }
    const subagent = claudeCode.parentToolUseId !== undefined && claudeCode.parentToolUseId !== null
    this.#tracked.set(toolCallId, { subagent, elicited: false })
    return { toolCallId, subagent }
  }

  /** Notes that the question was put to the user. */
  noteElicitation(toolCallId: string): void {
    const call = this.#tracked.get(toolCallId)
    if (call) call.elicited = true
  }

  /** Answers a question that has ended without having reached the user; undefined otherwise. */
  noteToolCallUpdate({ toolCallId, status, _meta: meta }: ToolCallUpdate): LostQuestion | undefined {
    const call = this.#tracked.get(toolCallId)
    if (!call || !finalStatuses.has(status)) return undefined
    this.#tracked.delete(toolCallId)
    if (call.elicited) return undefined
    const response = recordOf(recordOf(recordOf(meta)?.claudeCode)?.toolResponse) ?? {}
    const reported = reportedMembers.filter((member) => typeof response[member] === 'string')
    return {
      toolCallId,
      status: String(status),
      subagent: call.subagent,
      ...Object.fromEntries(reported.map((member) => [member, response[member]])),
    }
  }

  clear(): void {
    this.#tracked.clear()
  }
}
