import { defaultOptionsOf, isLaunchTimeOption } from '#common/agents/selection/config-options.ts'
import type { ModelCatalog } from '#common/agents/capabilities.ts'
import type { AvailableCommand, SessionConfigOption } from '#common/session/acp.ts'
import type { AgentMode } from '#common/session/record.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { storeOptions } from '../options/reported-options.ts'
import type { ChatSession } from '../state.ts'

/** What a session's agent offers at this moment, and what it would do by itself. */
export interface CapabilitiesSnapshot {
  availableModes: AgentMode[]
  currentModeId: string | undefined
  /** The options that the user can see. */
  configOptions: SessionConfigOption[]
  currentModelId: string | undefined
  agentDefaultModelId: string | undefined
  agentDefaultModeId: string | undefined
  agentDefaultConfigValues: Record<string, string | boolean>
  availableCommands: AvailableCommand[]
  /** Every model has the same options. */
  uniformModelOptions: boolean
  advertisesFork: boolean
  /** Whether the agent could steer a running turn when it started, whatever happened since. */
  advertisesSteering: boolean
}

/** The id of the switch for artifacts. It stands among the agent's options, but is Orvane's own. */
export const artifactsOptionId = 'orvane.artifacts'

const isVisible = ({ id }: SessionConfigOption) => id !== artifactsOptionId

export function getCapabilitiesSnapshot(session: ChatSession): CapabilitiesSnapshot {
  return {
    availableModes: session.availableModes,
    currentModeId: session.currentModeId,
    configOptions: session.configOptions.filter(isVisible),
    currentModelId: session.currentModelId,
    agentDefaultModelId: session.agentDefaultModelId,
    agentDefaultModeId: session.agentDefaultModeId,
    agentDefaultConfigValues: session.agentDefaultConfigValues,
    availableCommands: session.availableCommands,
    uniformModelOptions:
      session.legacyModelState !== null || session.initializedAdapter.acpUniformModelOptions === true,
    advertisesFork: session.agentSupportsFork,
    advertisesSteering: session.agentAdvertisedSteering,
  }
}

/** Shows what the agent offered last time, until it has told anew. */
export function seedSpawnCapabilities(
  session: ChatSession,
  cached: ModelCatalog | undefined,
  commands: AvailableCommand[],
): void {
  // A probe would read back what the last one stored.
  if (session.ephemeralProbe) return
  if (session.availableCommands.length === 0) session.availableCommands = commands
  if (!cached) return
  const { availableModes, currentModeId } = cached
  const options = defaultOptionsOf(cached) ?? []
  if (session.configOptions.length === 0) {
    storeOptions(
      session,
      options.filter((option) => isVisible(option) && !isLaunchTimeOption(option)),
    )
  }
  if (session.availableModes.length === 0) session.availableModes = availableModes
  session.currentModeId ??= currentModeId ?? undefined
}

/** Tells the capability cache what the agent has said of its options. */
export function reportOptions(session: ChatSession): void {
  if (session.agentReportedCapabilities) session.capabilityObserver?.noteOptions(getCapabilitiesSnapshot(session))
}

/**
 * Reports what a conversation begins with. Call it before any pick is sent: only a new conversation of an agent started
 * without picks shows the agent's defaults.
 */
export function reportOpenedConversation(session: ChatSession, isFresh: boolean): void {
  const { initializedAdapter: adapter, launchOverrides, capabilityObserver, agentReportedCapabilities } = session
  const argsFor = (overrides: LaunchOverrides) => adapter.acpLaunchConfigArgs?.(overrides).join('\0')
  if (!isFresh || argsFor(launchOverrides) !== argsFor({})) return reportOptions(session)
  const snapshot = getCapabilitiesSnapshot(session)
  capabilityObserver?.noteDefaults(agentReportedCapabilities ? snapshot : { ...snapshot, configOptions: [] })
}
