import type { HeadRepository } from '#common/git/worktrees.ts'
import type { LaunchLink } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'

/** What the launcher starts with, in place of its stored draft. */
export interface LauncherSeed {
  prompt?: string
  adapterId?: string
  repos?: RepoConfig[]
  links?: LaunchLink[]
  /** Repositories that are not on this computer yet. */
  pendingClones?: { url: string; owner?: string; name?: string }[]
  /** The pull request on whose branch the task is to work. */
  prHeadLookup?: { url: string; providerId?: string | null; identifier?: string | null; headRepo?: HeadRepository }
  action?: { id: string; name?: string; prompt?: string }
  /** Somebody asked for a start at once. The launcher shows prompt and place and asks first: links come from anybody. */
  autoStart?: boolean
}
