/*
 * Works out how free a running session is before it starts another agent. Stored overrides give
 * the pinned mode and options, the listed session gives the strategy and perhaps a live mode, and
 * the most certain source of the mode wins.
 */
import type { SessionRecord } from '#common/session/record.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { foldModeConfigOverride } from '../launch-overrides.ts'
import type { OptionValues } from '#common/agents/selection/launch-options.ts'
import { grantingOptions, isFreeOnlyInChat, levelsOf, type GrantingOption } from './levels.ts'

/** How free the session is that starts another agent. */
export interface StarterFacts {
  adapter: AgentAdapter
  /** The mode of the starting session; null when it isn't known. */
  modeId: string | null
  strategy: SessionStrategy
  configOption?: GrantingOption
}

export function describeStarterSession(
  adapter: AgentAdapter,
  {
    stored,
    listed,
  }: {
    stored: { overrides?: LaunchOverrides; strategy?: SessionStrategy } | undefined
    listed: Partial<Pick<SessionRecord, 'terminalId' | 'strategy' | 'currentModeId'>> | undefined
  },
  defaultModeId: string | null,
): { starter: StarterFacts; options: OptionValues } {
  const pinned = foldModeConfigOverride(adapter, stored?.overrides ?? {})
  const options = { ...pinned.launchConfigOverrides, ...pinned.configOverrides }
  // A terminal id settles the strategy, even if the listed or stored one says otherwise.
  const strategy = listed?.terminalId ? 'terminal' : (listed?.strategy ?? stored?.strategy ?? 'acp')
  const isTold =
    adapter.modeLevels?.liveModeObservable?.[strategy] &&
    !(strategy === 'terminal' && isFreeOnlyInChat(adapter, listed?.currentModeId))
  const liveModeId = isTold ? listed?.currentModeId : undefined
  const knowsDefault = strategy === 'acp' || adapter.terminalKnownDefaults?.mode === true
  // A terminal's default counts only if the adapter declares it known; otherwise the mode stays
  // null.
  const modeId = liveModeId ?? pinned.modeId ?? (knowsDefault ? defaultModeId : null)
  // Grants run from the lowest level up, so the last match is the freest option that is set.
  const granted = grantingOptions(levelsOf(adapter, strategy)).findLast(
    ({ id, value }) => String(options[id]) === value,
  )
  const configOption = granted && { id: granted.id, value: granted.value }
  return { starter: { adapter, modeId, strategy, ...(configOption && { configOption }) }, options }
}
