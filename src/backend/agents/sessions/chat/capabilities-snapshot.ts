import type { AgentMode } from '#backend/storage/tables/adapter-capabilities.ts'
import type { AvailableCommand, SessionConfigOption } from '#common/session/acp.ts'

/** What a session's agent offers at this moment, and what it would do by itself. */
export interface CapabilitiesSnapshot {
  availableModes: AgentMode[]
  currentModeId: string | undefined
  /** Those that the user can see. */
  configOptions: SessionConfigOption[]
  currentModelId: string | undefined
  agentDefaultModelId: string | undefined
  agentDefaultModeId: string | undefined
  agentDefaultConfigValues: Record<string, string | boolean>
  availableCommands: AvailableCommand[]
  /** Every model has the same options. */
  uniformModelOptions: boolean
  advertisesFork: boolean
  /** As the agent said at its start, whatever happened since. */
  advertisesSteering: boolean
}
