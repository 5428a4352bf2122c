/** The settings that each agent has of its own. */
export type AgentSettingName =
  | 'enabled'
  | 'strategy'
  | 'homePath'
  | 'binaryPath'
  | 'installMethod'
  /** Account ids, in the order in which sessions go over to them at a usage limit. */
  | 'limitFallbackAccounts'
  | 'artifactsByDefault'
  | 'artifactCommentTurns'

/** Every per-agent storage key begins with this, and no other key does. */
export const agentSettingPrefix = 'agentSettings.'

export function agentSettingKey(adapterId: string, name: AgentSettingName): string {
  return `${agentSettingPrefix}${adapterId}.${name}`
}

/** The agent and the name in a per-agent storage key, or null for any other key. The id may hold dots itself. */
export function parseAgentSettingKey(key: string): { adapterId: string; name: string } | null {
  const match = /^agentSettings\.(.+)\.([^.]+)$/s.exec(key)
  return match ? { adapterId: match[1]!, name: match[2]! } : null
}
