import type { CatalogParts } from '../catalog/catalog-parts.ts'
import type { Identities } from '../identity/identity.ts'
import type { DiscoveredWorktree } from './task-binding.ts'

/** What the background passes over the catalog may ask for. Each picks the members that it uses. */
export interface DiscoveryParts extends Pick<CatalogParts, 'db' | 'lib' | 'git' | 'events' | 'logger' | 'isInUse'> {
  /** Ends a pass early. */
  aborted: AbortSignal
  /** Where the sessions' git hooks leave word of the worktrees that they saw made. */
  breadcrumbDir: string
  /** Never fails. */
  claimLock: (request: { repoPath: string; worktreePath: string; worktreeId: string; taskId: string }) => Promise<void>
  identities: Identities
  /** Keeps the sessions of a worktree that is gone from making its folder anew. Never fails. */
  restSessions: (worktreeId: string) => Promise<void>
  recordAsAgents: (repoId: string, worktree: DiscoveredWorktree, sessionId: string) => void
}
