import type { TableContext } from '../table-context.ts'
import { locationKey } from './location-keys.ts'

/** The agent, account and folder to which switches of MCP servers apply. */
export interface McpSwitchTarget {
  adapterId: string
  accountId: string | null
  /** The folder; null for sessions without a project. */
  cwd: string | null
}

export interface McpSwitches {
  /** Whether each server is switched on, by its name. */
  servers: Record<string, boolean>
  toolsOff: { server: string; tool: string }[]
}

/** Switches for MCP servers that apply to Orvane's sessions only. The agent's own configuration stays as it is. */
export interface McpSwitchStore {
  getMcpSessionSwitches(target: McpSwitchTarget): McpSwitches
  setMcpSessionServer(target: McpSwitchTarget, server: string, enabled: boolean): void
  setMcpSessionTool(target: McpSwitchTarget, server: string, tool: string, enabled: boolean): void
  /**
   * Deletes the switches of a server that was removed, and of its tools. Without a folder in `target`, in all folders.
   */
  forgetMcpSessionSwitches(target: McpSwitchTarget, server: string): void
}

export function createMcpSwitchStore({ db }: TableContext): McpSwitchStore {
  const select = db.prepare<{ server: string; tool: string; enabled: number }>(`
    SELECT server, tool, enabled FROM mcp_session_switches WHERE adapter_id = ? AND account_key = ? AND folder = ?`)
  // A switch of the whole server has no tool.
  const save = db.prepare(`
    INSERT INTO mcp_session_switches (adapter_id, account_key, folder, server, tool, enabled) VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET enabled = excluded.enabled`)
  const forget = db.prepare(`
    DELETE FROM mcp_session_switches WHERE adapter_id = ? AND account_key = ? AND ? IN ('', folder) AND server = ?`)

  const keyOf = ({ adapterId, accountId, cwd }: McpSwitchTarget) =>
    [adapterId, accountId ?? '', cwd === null ? '' : locationKey(cwd)] as const

  return {
    getMcpSessionSwitches(target) {
      const switches = select.all(...keyOf(target))
      return {
        servers: Object.fromEntries(
          switches.filter(({ tool }) => tool === '').map(({ server, enabled }) => [server, enabled === 1]),
        ),
        toolsOff: switches
          .filter(({ tool, enabled }) => tool !== '' && enabled === 0)
          .map(({ server, tool }) => ({ server, tool })),
      }
    },
    forgetMcpSessionSwitches: (target, server) => void forget.run(...keyOf(target), server),
    setMcpSessionServer: (target, server, enabled) => void save.run(...keyOf(target), server, '', enabled ? 1 : 0),
    setMcpSessionTool: (target, server, tool, enabled) =>
      void save.run(...keyOf(target), server, tool, enabled ? 1 : 0),
  }
}
