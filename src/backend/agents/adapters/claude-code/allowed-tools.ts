import { workspaceServerName } from '#common/agents/tool-identity.ts'

/**
 * The workspace tools that Claude Code may use without asking. It asks before every MCP tool, also one that only reads,
 * and Orvane's own prompts send it to these, often with nobody there to answer. A rule of the person that denies one
 * still holds.
 */
export const allowedWorkspaceTools = ['inbox_read', 'task_get', 'task_note_read'].map(
  (tool) => `mcp__${workspaceServerName}__${tool}`,
)
