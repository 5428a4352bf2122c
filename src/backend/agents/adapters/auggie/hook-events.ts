import { isText } from '#common/json/checks.ts'
import { textOf } from '#common/json/read.ts'
import { convertHookEvent } from '../hooks/convert-hook-event.ts'
import type { NativeHookEvent, TerminalHookSignal } from '../hooks/hook-event.ts'

const questionTool = 'AskUserQuestion'

/** The loader only observes: nothing that it sends can be held for an answer. */
export function parseNativeHookPayload(sent: NativeHookEvent): TerminalHookSignal | null {
  const { event, pid = 0, hookInput: payload } = sent
  const sessionId = textOf(payload.conversation_id)
  const isNamed = event === payload.hook_event_name || event === payload.hook_type
  if (event === 'PermissionRequest' || !sessionId || !Number.isSafeInteger(pid) || pid <= 0 || !isNamed) return null
  const [root] = Array.isArray(payload.workspace_roots) ? payload.workspace_roots : []
  const isQuestion = event === 'PreToolUse' && payload.tool_name === questionTool
  const signal = convertHookEvent({
    ...sent,
    sessionId,
    cwd: [payload.cwd, root].find(isText) ?? '',
    reason: textOf(payload.agent_stop_cause),
    prompt: textOf(payload.user_prompt),
    toolName: isQuestion ? 'unknown' : textOf(payload.tool_name),
  })
  return isQuestion && signal?.type === 'activity' ? { ...signal, toolName: questionTool } : signal
}
