import type { FetchIntent } from '#common/git/network.ts'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { BaseFetchOutcome, PreparedPlace, RepoConfig } from '#common/tasks/repo-config.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import type { TaskParts } from '../service/task-parts.ts'

export type PlaceContext = Pick<TaskParts, 'agent' | 'db' | 'events' | 'git' | 'logger' | 'placeTrust' | 'repoQueue'>

export interface PlaceOptions {
  fetchIntent: FetchIntent
}

export interface PrepareOptions extends PlaceOptions {
  /** Who a new worktree's row names as its maker. */
  creator: { createdBy: 'user' | 'agent'; sessionId: string | null }
  /** The pull requests that the task holds. */
  pullRequests: readonly Pick<LinkRecord, 'url' | 'provider'>[]
  begun: BegunBranch
}

/** The new branch that is being made for a place. It is noted before, because a kill in between leaves it to nobody. */
export interface BegunBranch {
  /** Of an earlier attempt that never came to its end. */
  name: string | undefined
  note(name: string): void
}

/** What one strategy answers. */
export interface Prepared {
  place: PreparedPlace
  fetched: BaseFetchOutcome['kind']
}

export const placeRefusal = (code: string, message: string) => new CodedError(code, message, { kind: 'conflict' })

/** Afresh: what is decided on it changes the disk. */
export const listWorktrees = ({ git }: PlaceContext, { repoPath, repoId }: RepoConfig): Promise<WorktreeEntry[]> =>
  git.worktreeDiscover(repoPath, repoId, { fresh: true })

export async function findMainWorktree(context: PlaceContext, config: RepoConfig): Promise<WorktreeEntry> {
  const main = (await listWorktrees(context, config)).find(({ isMainWorktree, bare }) => isMainWorktree && !bare)
  if (main) return main
  throw placeRefusal('no_main_worktree', `${config.repoPath} has no working folder. Start the task in a worktree.`)
}

export async function requireWorktree(context: PlaceContext, config: RepoConfig & { worktreeId: string }) {
  const entry = (await listWorktrees(context, config)).find(({ id }) => id === config.worktreeId)
  if (entry && isFolder(entry.path)) return entry
  throw placeRefusal(
    'worktree_missing',
    `Worktree no longer exists: ${config.worktreeId} — refresh the launcher and retry.`,
  )
}
