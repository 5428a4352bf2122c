/** What other tools call the agent programs, without signs and case. */
const adapterIds: Readonly<Record<string, string>> = {
  claude: 'claude-code',
  claudeagent: 'claude-code',
  claudecode: 'claude-code',
  codexcli: 'codex',
  cursoragent: 'cursor',
  cursorcli: 'cursor',
  githubcopilot: 'copilot',
  copilotcli: 'copilot',
  augment: 'auggie',
  piagent: 'pi',
}

/** The adapter that runs the agent program; null for one that Orvane doesn't run. */
export function toAdapterId(agent: string | null, adapters: Pick<ReadonlyMap<string, unknown>, 'has'>): string | null {
  if (!agent) return null
  const plain = agent.toLowerCase().replace(/[^a-z\d]/g, '')
  return [adapterIds[plain], plain, agent].find((id) => id !== undefined && adapters.has(id)) ?? null
}
