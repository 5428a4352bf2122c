import type { Telemetry } from '#contract/usage-events.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { InsightsService } from '#backend/storage/insights/insights-service.ts'
import type { Identities } from '../identity/identity.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { PlaceTrust } from '../provenance/provenance.ts'
import type { GitService } from '../service/git-service.ts'

/** What the areas of the catalog may ask for. Each picks the members that it uses. */
export interface CatalogParts {
  db: AppDatabase
  lib: GitLibrary
  git: GitService
  identities: Identities
  placeTrust: PlaceTrust
  events: BackendEventEmitter
  logger: ScopedLogger
  /** Shuts down. */
  aborted: AbortSignal
  insights: Pick<InsightsService, 'deletedNames'>
  telemetry: Telemetry | undefined
  /** Whether an agent or a terminal works in the repository or folder with this id. */
  isInUse: (id: string) => boolean
  /** Ends the agents of a repository and deletes their conversations. Fails when one can't be ended. */
  removeSessionsOfRepo: (repoId: string) => Promise<void>
  closeTerminalsForRepo: (repoId: string) => Promise<void>
  /** Ends the agents and terminals of a plain folder. Conversations stay. Fails when an agent can't be ended. */
  endWorkInFolder: (resourceId: string) => Promise<void>
}
