import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** Tools whose whole response is read again from the stored update. */
const toolsKeptWhole = new Set<unknown>(['Artifact'])

/**
 * Claude Code sends whole tool responses (file contents, command output) in an update's metadata. Of those only the id
 * of a task that goes on in the background is read later; the rest would fill the log.
 */
export function slimClaudeToolResponse(entry: SessionUpdate): SessionUpdate {
  if (entry.type !== 'session_update') return entry
  const meta = recordOf(entry.update._meta)
  const claudeCode = recordOf(meta?.claudeCode)
  if (!claudeCode || !('toolResponse' in claudeCode) || toolsKeptWhole.has(claudeCode.toolName)) return entry
  const { toolResponse, ...rest } = claudeCode
  const slimmed = slimResponse(toolResponse)
  return {
    ...entry,
    update: {
      ...entry.update,
      _meta: { ...meta, claudeCode: slimmed ? { ...rest, toolResponse: slimmed } : rest },
    },
  }
}

function slimResponse(response: unknown): { backgroundTaskId: string } | { taskId: string } | undefined {
  if (!isRecord(response)) return undefined
  const backgroundTaskId = textOf(response.backgroundTaskId)
  if (backgroundTaskId) return { backgroundTaskId }
  const taskId = textOf(response.taskId)
  return taskId ? { taskId } : undefined
}
