import { parseJson } from '#common/json/read.ts'
import { agentSettingPrefix, parseAgentSettingKey } from '#contract/settings/agent-keys.ts'

const defaultStrategyKey = 'agents.defaultStrategy'

interface StrategySettings {
  getSetting(key: string): string | undefined
  getSettingsByPrefix(prefix: string): { key: string; value: string }[]
  setSetting(key: string, value: string): void
  deleteSetting(key: string): number
}

/**
 * Moves one strategy that was set for several agents to `agents.defaultStrategy`. Whoever chose it for each agent,
 * before there was one setting for all, meant it for all.
 */
export function migrateAgentDefaultStrategy(settings: StrategySettings, transaction: (run: () => void) => void): void {
  if (settings.getSetting(defaultStrategyKey) !== undefined) return
  const perAgent = settings.getSettingsByPrefix(agentSettingPrefix).flatMap(({ key, value }) => {
    const strategy = parseJson(value) ?? value
    const isStrategy = parseAgentSettingKey(key)?.name === 'strategy' && (strategy === 'acp' || strategy === 'terminal')
    return isStrategy ? [{ key, strategy }] : []
  })
  const [first] = perAgent
  if (!first || perAgent.length < 2 || perAgent.some(({ strategy }) => strategy !== first.strategy)) return
  transaction(() => {
    settings.setSetting(defaultStrategyKey, JSON.stringify(first.strategy))
    for (const { key } of perAgent) settings.deleteSetting(key)
  })
}
