import { useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { ManageMcpServers } from '#ui/agents/mcp/manage-mcp-servers.tsx'
import { useMcpToggles, withMcpSwitch } from '#ui/agents/mcp/mcp-toggles.ts'
import type { McpChangeNotifier, PendingMcpLaunch } from '#ui/agents/mcp/use-mcp-changes.ts'
import type { AgentSettings } from '#ui/agents/settings/composer-agent-settings.tsx'
import { useRestartSession } from '#ui/session/view/actions/lifecycle.ts'
import { useSetSessionMcpServer } from '#ui/session/view/actions/settings.ts'
import { isDormant } from '#ui/session/view/status/session-facts.ts'
import { useAgentSettingsPanel } from '#ui/agents/settings/agent-settings-panel.ts'

/** Changes that the running agent hasn't taken over yet, by the server's or tool's id. */
type McpChanges = ReadonlyMap<string, 'toggle' | 'change'>
const noChanges: McpChanges = new Map()

interface McpOptions {
  enabled: boolean
  /** The agent runs in a terminal, and reads its servers only when it starts. */
  terminal: boolean
}

/** The MCP servers of a session's agent, each with a switch for this session alone. */
export function useSessionMcpServers(
  session: SessionRecord,
  { enabled, terminal }: McpOptions,
  onRevalidateCapabilities: () => void,
): { mcp: AgentSettings['mcp']; onOpenChange: (open: boolean) => void } {
  const { accountId, adapterId, id: sessionId, overrides, worktreePath } = session
  const [held, setHeld] = useState({ sessionId, changes: noChanges })
  const changes = held.sessionId === sessionId ? held.changes : noChanges
  const set = useSetSessionMcpServer()
  const restart = useRestartSession()
  const { agentControls, onAgentSettingsOpenChange } = useAgentSettingsPanel(
    { mcpSelection: enabled ? { adapterId, accountId } : null, onRevalidateCapabilities },
    session,
  )
  const { mcp: listing } = agentControls

  const note: McpChangeNotifier = (id, kind) =>
    setHeld((before) => {
      const next = new Map(before.sessionId === sessionId ? before.changes : noChanges)
      // A server that is switched twice is as it was.
      if (kind === 'toggle' && next.get(id) === 'toggle') next.delete(id)
      else next.set(id, kind)
      return { sessionId, changes: next }
    })
  /**
   * Remembers a change that the agent can take over only after a restart. Chats that need one are restarted by
   * themselves.
   */
  const onChanged: McpChangeNotifier = (id, kind) => {
    if (terminal || (kind === 'change' && !listing?.appliesLive && !isDormant(session))) note(id, kind)
  }
  const sent = set.isPending ? set.variables : undefined
  const launch: PendingMcpLaunch = {
    overrides: sent ? withMcpSwitch(overrides?.mcpServers, sent.name, sent.enabled) : (overrides?.mcpServers ?? {}),
    onChange(name, value) {
      const scope = listing?.servers.find((server) => server.name === name)?.scope
      // When the switch can't be stored, the note that a restart is due is taken back.
      set.mutateAsync({ sessionId, name, enabled: value }).catch(() => terminal && note(`${scope}:${name}`, 'toggle'))
    },
  }
  const target = { adapterId, accountId, cwd: worktreePath }
  const servers = useMcpToggles(listing, target, { launch, onChanged })
  return {
    mcp: listing
      ? {
          servers,
          count: listing.servers.length,
          manage: <ManageMcpServers {...{ target, launch, onChanged }} />,
          restart:
            changes.size === 0
              ? undefined
              : {
                  pendingCount: changes.size,
                  restarting: restart.isPending,
                  onRestart: () =>
                    restart.mutate({ sessionId }, { onSuccess: () => setHeld({ sessionId, changes: noChanges }) }),
                },
        }
      : undefined,
    onOpenChange: onAgentSettingsOpenChange,
  }
}
