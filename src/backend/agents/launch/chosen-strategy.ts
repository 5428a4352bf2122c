import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { settings } from '#contract/settings/values.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { readAgentSettings } from './agent-settings.ts'

/**
 * Sets whether an agent runs as a chat or in a terminal, if it can do both: as the person chose for it, or else for all
 * agents.
 */
export function withChosenStrategy(
  db: Pick<AppDatabase, 'getSetting' | 'getSettingParsed' | 'setSetting'>,
  adapter: AgentAdapter,
): AgentAdapter {
  const { id, terminalCommand, getStrategy, defaultStrategy = 'acp' } = adapter
  if (terminalCommand === undefined || getStrategy) return adapter
  const chosenForAll = () => {
    const chosen = db.getSettingParsed(settings['agents.default-mode'].key)
    return chosen === 'acp' || chosen === 'terminal' ? chosen : undefined
  }
  return {
    ...adapter,
    getStrategy: () => readAgentSettings(db, id).strategy ?? chosenForAll() ?? defaultStrategy,
    setStrategy: (strategy) => db.setSetting(agentSettingKey(id, 'strategy'), JSON.stringify(strategy)),
  }
}
