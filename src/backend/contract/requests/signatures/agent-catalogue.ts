import type {
  CapabilityReadOptions,
  CapabilityWireRecord,
  CatalogReadOptions,
  LaunchDefaults,
  RepoCommandsAnswer,
} from '#common/agents/capabilities.ts'
import type { SessionPreset } from '#common/session/start-request.ts'

/** What agents offer before a session of them runs, and presets of picks. */
export interface AgentCatalogueSignatures {
  'agent.getAdapterCapabilities': (adapterId: string) => CapabilityWireRecord | null
  'agent.refreshAdapterCapabilities': (
    adapterId: string,
    opts?: CapabilityReadOptions | null,
  ) => CapabilityWireRecord | null
  'agent.getRepoCommands': (adapterId: string, cwd: string) => RepoCommandsAnswer
  'agent.refreshRepoCommands': (adapterId: string, cwd: string, opts?: CatalogReadOptions | null) => RepoCommandsAnswer
  'agent.getAgentDefaults': (
    adapterId: string,
    accountId?: string | null,
    repoId?: string | null,
  ) => LaunchDefaults | undefined
  'agent.refreshDefaultEffort': (adapterId: string, accountId?: string | null, repoId?: string | null) => void
  'agent.applySessionPreset': (sessionId: string, preset: SessionPreset) => void
}
