import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from './agent-adapter.ts'

type StrategyMembers = Pick<AgentAdapter, 'getStrategy' | 'setStrategy' | 'defaultStrategy' | 'terminalCommand'>

/** The ways in which the agent can run; never empty. */
export function offeredStrategies(adapter: StrategyMembers): SessionStrategy[] {
  const { getStrategy, setStrategy, defaultStrategy = 'acp', terminalCommand } = adapter
  const offered: SessionStrategy[] = setStrategy ? ['acp', 'terminal'] : [getStrategy?.() ?? defaultStrategy]
  return terminalCommand === undefined ? ['acp'] : offered
}

export function defaultStrategyOf(adapter: StrategyMembers): SessionStrategy {
  const offered = offeredStrategies(adapter)
  return offered.length === 1 ? offered[0]! : (adapter.defaultStrategy ?? 'acp')
}

/** The way in which a session runs that wants `wanted`, or has no wish. */
export function effectiveStrategy(adapter: StrategyMembers, wanted?: SessionStrategy): SessionStrategy {
  const strategy = wanted ?? adapter.getStrategy?.() ?? defaultStrategyOf(adapter)
  return offeredStrategies(adapter).includes(strategy) ? strategy : defaultStrategyOf(adapter)
}
