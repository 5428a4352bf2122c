/*
 * Names the areas of the repository provider twice under the same keys, as the types of what they
 * offer and as the factories that make them. Nothing is created here: an area comes into being
 * when its factory is called with a context. A new area needs its key in both places.
 */
import { createConfigSubProvider } from '../config/config-sub-provider.ts'
import type { ConfigGitSubProvider } from '../config/types.ts'
import type { SubProviderContext } from './context.ts'
import { createBranchesSubProvider } from './branches/branches.ts'
import type { BranchesGitSubProvider } from './branches/types.ts'
import { createCommitsSubProvider } from './commits/commits.ts'
import type { CommitsGitSubProvider } from './commits/types.ts'
import { createDiffSubProvider } from './diff/diff.ts'
import type { DiffGitSubProvider } from './diff/types.ts'
import { createGraphSubProvider, type GraphGitSubProvider } from './graph/graph.ts'
import { createLandedSubProvider } from './landed/landed.ts'
import type { LandedGitSubProvider } from './landed/types.ts'
import { createMaintenanceSubProvider, type MaintenanceGitSubProvider } from './maintenance/maintenance.ts'
import { createOperationsSubProvider } from './operations/operations.ts'
import type { OperationsGitSubProvider } from './operations/types.ts'
import { createPausedOperationsSubProvider } from './paused-operations/paused-operations.ts'
import type { PausedOperationsGitSubProvider } from './paused-operations/types.ts'
import { createRefsSubProvider } from './refs/refs.ts'
import type { RefsGitSubProvider } from './refs/types.ts'
import { createRemotesSubProvider, type RemotesGitSubProvider } from './remotes/remotes.ts'
import { createRevisionSubProvider } from './revision/revision.ts'
import type { RevisionGitSubProvider } from './revision/types.ts'
import { createStagingSubProvider, type StagingGitSubProvider } from './staging/staging.ts'
import { createStashSubProvider, type StashGitSubProvider } from './stash/stash.ts'
import { createStatusSubProvider, type StatusGitSubProvider } from './status/status.ts'
import { createTagsSubProvider, type TagsGitSubProvider } from './tags/tags.ts'
import { createWorktreesSubProvider, type WorktreesGitSubProvider } from './worktrees/worktrees.ts'

/** The areas of the repository provider. Every operation of theirs takes the repository path first. */
export interface SubProviders {
  /**
   * Staging and stash use this area as `provider.config`, for the git folder and the current user.
   * They look it up when a method runs and not in their factories, so it need not exist before
   * they are created.
   */
  config: ConfigGitSubProvider
  branches: BranchesGitSubProvider
  commits: CommitsGitSubProvider
  diff: DiffGitSubProvider
  graph: GraphGitSubProvider
  landed: LandedGitSubProvider
  maintenance: MaintenanceGitSubProvider
  operations: OperationsGitSubProvider
  pausedOps: PausedOperationsGitSubProvider
  refs: RefsGitSubProvider
  remotes: RemotesGitSubProvider
  /**
   * Includes the reads of `TreeReads`, so listing tracked files and looking up tree entries belong
   * here, too.
   */
  revision: RevisionGitSubProvider
  staging: StagingGitSubProvider
  stash: StashGitSubProvider
  /**
   * Unlike the lists of stashes and tags, its answers are not cached.
   */
  status: StatusGitSubProvider
  tags: TagsGitSubProvider
  worktrees: WorktreesGitSubProvider
}

/**
 * The mapped type ties each factory to its own key. Leaving out a key fails to compile, and so
 * does a mix-up such as `stash: createTagsSubProvider`, whose result has no `getStash`.
 */
export const subProviderFactories: {
  [Name in keyof SubProviders]: (context: SubProviderContext) => SubProviders[Name]
} = {
  config: createConfigSubProvider,
  branches: createBranchesSubProvider,
  commits: createCommitsSubProvider,
  diff: createDiffSubProvider,
  graph: createGraphSubProvider,
  landed: createLandedSubProvider,
  maintenance: createMaintenanceSubProvider,
  operations: createOperationsSubProvider,
  pausedOps: createPausedOperationsSubProvider,
  refs: createRefsSubProvider,
  remotes: createRemotesSubProvider,
  revision: createRevisionSubProvider,
  staging: createStagingSubProvider,
  stash: createStashSubProvider,
  status: createStatusSubProvider,
  tags: createTagsSubProvider,
  worktrees: createWorktreesSubProvider,
}
