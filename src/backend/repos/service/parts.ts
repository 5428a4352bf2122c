import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { Trash } from '../files/trash.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { GitCredentials } from '../network/git-credentials.ts'
import type { RemoteAccess } from '../network/remote-access.ts'
import type { Signing } from '../signing/signing-guard.ts'
import type { RemovedWorktrees } from '../worktrees/removed/removed-worktrees.ts'

/** What the areas of the git service may ask for. Each picks the members that it uses. */
export interface GitServiceParts {
  lib: GitLibrary
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  credentials: GitCredentials
  remoteAccess: RemoteAccess
  signing: Signing
  /** A server has none. */
  trash: Trash | undefined
  removed: RemovedWorktrees
  /** Ends the agents and terminals that work in a worktree. Answers whether any did. */
  stopWhatRunsIn: (worktreePath: string) => Promise<boolean>
  onRelease: (release: () => unknown) => void
}
