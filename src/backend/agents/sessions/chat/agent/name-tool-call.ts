import type { ToolCallUpdate } from '#common/session/acp.ts'
import type { ChatSession } from '../state.ts'

/** Changes the title of a call where the adapter knows a better one. */
export function nameToolCall({ initializedAdapter, worktreePath }: ChatSession, call: Partial<ToolCallUpdate>): void {
  const title = initializedAdapter.toolCallTitle?.(call, worktreePath)
  if (title) call.title = title
}
