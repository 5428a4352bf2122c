import { useState } from 'react'
import { useMcpServers } from '../mcp/mcp-queries.ts'

/** What the panel of an agent's settings works with. */
export interface AgentControls {
  /** Whose MCP servers are shown; null for none. */
  mcpSelection: { adapterId: string; accountId?: string | null } | null
  onRevalidateCapabilities: () => void
}

/** Reads the agent's MCP servers only while somebody looks at its settings. */
export function useAgentSettingsPanel<Controls extends AgentControls>(
  controls: Controls,
  /** `worktreePath` is null for an agent whose folder is still to be made. */
  { worktreePath }: { worktreePath: string | null },
) {
  const [isOpen, setOpen] = useState(false)
  const { mcpSelection, onRevalidateCapabilities } = controls
  const { adapterId, accountId = null } = mcpSelection ?? {}
  const { data: mcp } = useMcpServers({ adapterId, cwd: worktreePath, accountId }, isOpen)
  return {
    agentControls: { ...controls, mcp },
    onAgentSettingsOpenChange: (open: boolean): void => {
      setOpen(open)
      if (open) onRevalidateCapabilities()
    },
  }
}
