/*
 * Turns an agent's terminal members into the plain description that pages get. The members are
 * first gated by the installed version, and whether hooks are active decides where the status
 * comes from. Functions and argument builders are reduced to booleans, names and routes.
 */
import type { TerminalSupport } from '#common/agents/agent-list.ts'
import { baseName } from '#common/text/base-name.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { gateTerminalMembers } from '#backend/agents/adapters/overlays.ts'
import { defaultStrategyOf, offeredStrategies } from '#backend/agents/adapters/strategies.ts'

/** What pages are told of the agent in terminals; undefined for an agent that doesn't run there. */
export function describeTerminalSupport(
  declared: AgentAdapter,
  { version, hooksActive }: { version: string | null; hooksActive: boolean },
): TerminalSupport | undefined {
  // Everything below must read `adapter`, not `declared`, or pages would be offered what the
  // installed version lacks.
  const adapter = gateTerminalMembers(declared, version)
  const { terminalCommand, externalTranscripts, modeLevels, terminalKnownDefaults: defaults } = adapter
  if (terminalCommand === undefined) return undefined
  const { terminalFreshLaunchPickers, terminalConfigOptionIds, terminalCatalog, terminalInitialPrompt } = adapter
  // Fields that are spread in conditionally are absent when they don't apply, rather than false or
  // undefined. `reportsWaiting` appears only as false, and only while hooks are active; an agent
  // that leaves it open gets no field. `terminalCapabilities` comes last, so what it returns for
  // this version overrides the fields above it.
  return {
    command: baseName(terminalCommand),
    strategies: offeredStrategies(adapter),
    defaultStrategy: defaultStrategyOf(adapter),
    resume: Boolean(adapter.terminalResumeArgs),
    fork: Boolean(adapter.terminalForkArgs),
    pinSessionId: Boolean(adapter.terminalSessionIdArgs),
    statusSource: hooksActive ? 'hooks' : 'quiescence',
    ...(hooksActive && adapter.hooks?.reportsWaiting === false && { reportsWaiting: false }),
    ...(externalTranscripts?.locate && externalTranscripts.translateLine && { liveTranscript: true }),
    livePicks: { mode: modeLevels?.liveModeObservable?.terminal === true },
    pickers: {
      model: Boolean(adapter.terminalModelArgs),
      mode: Boolean(adapter.terminalModeArgs),
      config: Boolean(adapter.terminalConfigArgs),
    },
    ...(terminalFreshLaunchPickers && { freshLaunchPickers: terminalFreshLaunchPickers }),
    ...(terminalConfigOptionIds && { configOptionIds: terminalConfigOptionIds }),
    ...(terminalCatalog !== undefined && { catalog: terminalCatalog }),
    knownDefaults: {
      model: defaults?.model === true,
      mode: defaults?.mode === true,
      config: defaults?.config === true,
    },
    ...(terminalInitialPrompt && { initialPrompt: terminalInitialPrompt.route }),
    ...(adapter.terminalWorkspaceMcp && { workspaceMcp: adapter.terminalWorkspaceMcp.route }),
    ...adapter.terminalCapabilities?.(version),
  }
}
