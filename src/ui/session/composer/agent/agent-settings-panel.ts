import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** What the panel of an agent's settings works with. */
export interface AgentControls {
  /** Whose MCP servers are shown; null for none. */
  mcpSelection: { adapterId: string; accountId?: string | null } | null
  onRevalidateCapabilities: () => void
}

/** Reads the agent's MCP servers only while somebody looks at its settings. */
export function useAgentSettingsPanel<Controls extends AgentControls>(
  controls: Controls,
  { worktreePath }: Pick<SessionRecord, 'worktreePath'>,
) {
  const { agent } = useBackendClient()
  const [isOpen, setOpen] = useState(false)
  const { mcpSelection, onRevalidateCapabilities } = controls
  const { adapterId = '', accountId = null } = mcpSelection ?? {}
  const { data: mcp } = useQuery({
    queryKey: queryKeys.mcpServers(adapterId, worktreePath, accountId),
    queryFn: () => agent.listMcpServers(adapterId, worktreePath, accountId),
    enabled: isOpen && mcpSelection !== null,
  })
  return {
    agentControls: { ...controls, mcp },
    onAgentSettingsOpenChange: (open: boolean): void => {
      setOpen(open)
      if (open) onRevalidateCapabilities()
    },
  }
}
