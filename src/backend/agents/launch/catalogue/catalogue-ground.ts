import type {
  AgentAdapter,
  AgentAdapterId,
  Environment,
  GetAdapterMap,
} from '#backend/agents/adapters/agent-adapter.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { AgentAccounts } from '../accounts.ts'
import type { AuthPreflight } from '../auth-preflight.ts'
import type { ActiveOrgPolicy } from '../caps/org-policy.ts'
import type { AgentPrograms } from '../discovery/program-lookup.ts'
import type { AgentSignIns } from '../sign-ins.ts'
import type { ProbeRunner } from './probe-runner.ts'

/** What the capability cache works with; each of its parts picks what it uses. */
export interface CatalogueGround {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  getAdapterMap: GetAdapterMap
  programs: Pick<AgentPrograms, 'soon' | 'stamp'>
  accounts: Pick<AgentAccounts, 'awaitReady' | 'effectiveAccount' | 'spawnEnv'>
  /** The whole environment of an account. */
  accountEnv: (adapterId: AgentAdapterId, accountId: string | null) => Environment
  /** False for an account that is gone, or is being removed. */
  isAccountUsable: (adapterId: AgentAdapterId, accountId: string) => boolean
  signIns: Pick<AgentSignIns, 'advertisedMethods' | 'generation' | 'recordNeedsSignIn' | 'recordSignedIn'>
  preflight: Pick<AuthPreflight, 'preflightAdapterAuth'>
  probes: Pick<ProbeRunner, 'run'>
  activePolicy: () => ActiveOrgPolicy | null
  /** True while a program is being installed or replaced, and once the back end ends. */
  isProbingSuspended: () => boolean
  /**
   * Whether the folder's own code may run: an agent that starts in a folder runs the hooks and servers that its files
   * name.
   */
  mayRunCodeOf: (folder: string) => Promise<boolean>
  /** The time in milliseconds, from a clock that never goes back. */
  now: () => number
}

/** An agent under one account; null is the program's own login. */
export interface AgentScope {
  adapter: AgentAdapter
  account: string | null
}
