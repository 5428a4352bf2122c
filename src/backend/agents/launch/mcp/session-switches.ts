import type { McpSwitchStore, McpSwitchTarget, McpSwitches } from '#backend/storage/tables/mcp-switches.ts'

/** A folder's switch of a server lies over the one for all folders. Tools are switched for all folders. */
export function readStoredSwitches(db: McpSwitchStore, { adapterId, accountId, cwd }: McpSwitchTarget): McpSwitches {
  const everywhere = db.getMcpSessionSwitches({ adapterId, accountId, cwd: null })
  if (cwd === null) return everywhere
  const { servers } = db.getMcpSessionSwitches({ adapterId, accountId, cwd })
  return { servers: { ...everywhere.servers, ...servers }, toolsOff: everywhere.toolsOff }
}
