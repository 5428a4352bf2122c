import type { McpSwitchStore, McpSwitchTarget, McpSwitches } from '#backend/storage/tables/mcp-switches.ts'

/**
 * The stored switches for a folder. A server's switch for the folder wins over the one for all folders; tools are
 * switched for all folders only.
 */
export function readStoredSwitches(db: McpSwitchStore, { adapterId, accountId, cwd }: McpSwitchTarget): McpSwitches {
  const everywhere = db.getMcpSessionSwitches({ adapterId, accountId, cwd: null })
  if (cwd === null) return everywhere
  const { servers } = db.getMcpSessionSwitches({ adapterId, accountId, cwd })
  return { servers: { ...everywhere.servers, ...servers }, toolsOff: everywhere.toolsOff }
}
