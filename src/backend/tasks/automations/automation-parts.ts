/*
 * Declares, in types alone, what the modules that run automations may ask of the back end. Most
 * members are narrowed to the few methods needed, so a caller or a test has to supply only those.
 */
import type { LaunchVerdict } from '#backend/agents/launch/readiness/launch-readiness.ts'
import type { CatalogRemotes } from '#common/repositories/catalog.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import type { LaunchParts } from '../launch/launch-parts.ts'
import type { TaskLauncher } from '../launch/task-launcher.ts'
import type { ResolveRepository } from '../links/lookups/repository-identities.ts'
import type { LinkSnapshotService } from '../links/snapshots/link-snapshots.ts'
import type { TaskGroups } from '../organising/task-groups.ts'
import type { AgentGround } from './runs/agent-choice.ts'

/**
 * These names are picked from `LaunchParts`, so their types follow that interface, and a name that
 * disappears there no longer compiles here.
 */
type OfLaunches =
  | 'catalog'
  | 'db'
  | 'events'
  | 'getAdapterMap'
  | 'git'
  | 'logger'
  | 'runCreatedWorktreeCommands'
  | 'tasks'

/** Whether the agent of a run may start now, with nobody there. */
export type RunVerdict = LaunchVerdict | { is: 'signed-out'; agentLabel: string }

/** The parts of the back end that runs of automations need. Each module picks the members that it uses. */
export interface AutomationParts extends Pick<LaunchParts, OfLaunches> {
  agent: Pick<AgentSessionManager, 'findSessionRecord' | 'listTaskSessions' | 'sendPrompt' | 'setSessionOverrides'>
  launcher: Pick<TaskLauncher, 'launch'>
  linkSnapshots: Pick<LinkSnapshotService, 'captureLinkSnapshot'>
  settingsWriter: SettingsWriter
  taskGroups: TaskGroups
  listCatalogRemotes: () => Promise<CatalogRemotes[]>
  readAgentGround: () => AgentGround
  /**
   * Answers a promise, so callers must await it before they start an agent. Besides the verdicts
   * of any launch it can say `signed-out`, with the label to show for that agent.
   */
  judgeLaunch: (adapterId: string, accountId: string | null) => Promise<RunVerdict>
  resolveRepositoryIdentity: ResolveRepository
}
