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
  /** Who is noted as the creator of a new worktree. */
  creator: { createdBy: 'user' | 'agent'; sessionId: string | null }
  /** The pull requests of the task. */
  pullRequests: readonly Pick<LinkRecord, 'url' | 'provider'>[]
  begun: BegunBranch
}

/**
 * The new branch that is being created for a place. It is noted before, because otherwise nobody would know it after
 * the back end is killed.
 */
export interface BegunBranch {
  /** The name that an earlier, interrupted attempt has noted. */
  name: string | undefined
  note(name: string): void
}

/** The result of a strategy. */
export interface Prepared {
  place: PreparedPlace
  fetched: BaseFetchOutcome['kind']
}

export const placeRefusal = (code: string, message: string) => new CodedError(code, message, { kind: 'conflict' })

/** Lists the worktrees of a repository without a cache, because the decision that follows changes the disk. */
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
