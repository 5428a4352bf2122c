/** The names of the settings that each agent has for itself. */
export type AgentSettingName =
  | 'enabled'
  | 'strategy'
  | 'homePath'
  | 'binaryPath'
  | 'installMethod'
  /** The ids of the accounts to which sessions switch at a usage limit, in this order. */
  | 'limitFallbackAccounts'
  | 'artifactsByDefault'
  | 'artifactCommentTurns'

/** The beginning of every storage key of one agent's setting. No other key begins with it. */
export const agentSettingPrefix = 'agentSettings.'

export function agentSettingKey(adapterId: string, name: AgentSettingName): string {
  return `${agentSettingPrefix}${adapterId}.${name}`
}

/** The agent and the name in a per-agent storage key, or null for any other key. The id may hold dots itself. */
export function parseAgentSettingKey(key: string): { adapterId: string; name: string } | null {
  const match = /^agentSettings\.(.+)\.([^.]+)$/s.exec(key)
  return match ? { adapterId: match[1]!, name: match[2]! } : null
}
