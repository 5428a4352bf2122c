/*
 * Shows the MCP servers of the chosen agent and account, with a row to pick them and a manager to
 * edit the servers. One selection feeds both, so they can't disagree on the agent.
 */
import { McpAgentRow, useMcpSelection } from '#ui/agents/mcp/mcp-selection.tsx'
import { McpServerManager } from '#ui/agents/mcp/mcp-server-manager.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingsPointer, useSectionLink } from '../frame/settings-links.tsx'
import styles from './agent-tools.module.css'

/** The MCP servers that an agent has in every folder. */
export function McpServers() {
  const t = useTranslation()
  const sectionLink = useSectionLink()
  const selection = useMcpSelection(null)
  const { accountId, adapter, loading } = selection
  // No adapter has two meanings: the selection is still loading, or there is none to choose, and
  // then a link leads to the agents section.
  if (!adapter) {
    return loading ? (
      <LoadingStatus label={t('common.loading')} />
    ) : (
      <SettingsPointer
        help={t('settings.agents.mcpServersUnavailable')}
        linkLabel={t('settings.agents.mcpServersAgents')}
        link={sectionLink('agents')}
      />
    )
  }
  // The key holds adapter and account, so switching either mounts a fresh manager without state
  // left from the one before.
  return (
    <div className={styles.servers}>
      <McpAgentRow selection={selection} />
      <McpServerManager
        key={JSON.stringify([adapter.id, accountId])}
        target={{ adapterId: adapter.id, accountId, cwd: null }}
        agentName={adapter.name}
      />
    </div>
  )
}
