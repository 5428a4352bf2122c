import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'

const finishingStatuses = new Set(['completed', 'failed', 'stopped', 'killed'])

/**
 * Follows what Claude Code reports of the sub-agents that it runs as tasks, and ends a sub-agent's tool call with its
 * task. `open` maps task ids to tool calls and is kept by the caller from message to message.
 */
export function completeSubagentTask(open: Map<string, string>, message: unknown): AcpSessionUpdate | undefined {
  if (!isRecord(message) || message.type !== 'system') return undefined
  const taskId = textOf(message.task_id)
  if (!taskId) return undefined
  if (message.subtype === 'task_started') {
    const toolCallId = textOf(message.tool_use_id)
    if (toolCallId && typeof message.subagent_type === 'string') open.set(taskId, toolCallId)
    return undefined
  }
  const status = textOf(message.status) ?? textOf(recordOf(message.patch)?.status)
  const toolCallId = open.get(taskId)
  if (!status || !finishingStatuses.has(status) || !toolCallId) return undefined
  open.delete(taskId)
  const wasStopped = status === 'stopped' || status === 'killed'
  return {
    sessionUpdate: 'tool_call_update',
    toolCallId,
    status: status === 'completed' ? 'completed' : 'failed',
    _meta: { claudeCode: { subagent: true, ...(wasStopped && { subagentStopped: true }) } },
  }
}
