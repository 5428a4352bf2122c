/*
 * Turns a repo config into a place to work in, by a switch over its strategy. A request has its
 * branch names checked, takes its repository path from the catalogue unless it is direct, and then
 * goes to the code for its strategy. That code answers a place and a fetch kind, and the kind
 * joins the caller's outcomes only after success, so a strategy that throws leaves the list as it
 * was. Plain folders and replaced worktrees are handled here, the strategies for branches by
 * imported helpers.
 */
import { CodedError } from '#common/server/coded-error.ts'
import type { BaseFetchOutcome, PreparedPlace, RepoConfig, RepoConfigOf } from '#common/tasks/repo-config.ts'
import { folderWorktreeId } from '#common/terminal/calls.ts'
import { requireRepo } from '#backend/repos/catalog/registry.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { toPlace } from '../locks/worktree-registry.ts'
import { TaskRequestRefusal } from '../service/task-errors.ts'
import { withRepoWorktreeLock } from '../service/task-parts.ts'
import { checkBranchNames } from './branch-names.ts'
import { prepareBranchInPlace, prepareNewBranchInPlace, refuseWhileAgentWorks } from './in-place.ts'
import { prepareBranch, prepareNewBranch, preparePrBranch, toNewPlace } from './new-worktrees.ts'
import {
  findMainWorktree,
  requireWorktree,
  type PlaceContext,
  type PrepareOptions,
  type Prepared,
} from './place-context.ts'

export type PreparePlace = typeof prepareRepoPlace

/**
 * Prepares a place by its strategy, and adds an outcome when that succeeds. `branchName` is the name for a new branch.
 */
export async function prepareRepoPlace(
  context: PlaceContext,
  asked: RepoConfig,
  branchName: string,
  outcomes: BaseFetchOutcome[],
  options: PrepareOptions,
): Promise<PreparedPlace> {
  checkBranchNames(asked)
  // Git runs where the catalog says that the repository is, whatever path came with the request.
  const config =
    asked.strategy === 'direct' ? asked : { ...asked, repoPath: requireRepo(context.db, asked.repoId).path }
  const { place, fetched } = await prepare(context, config, branchName, options)
  outcomes.push({ repoId: config.repoId, kind: fetched })
  return place
}

async function prepare(
  context: PlaceContext,
  config: RepoConfig,
  name: string,
  options: PrepareOptions,
): Promise<Prepared> {
  switch (config.strategy) {
    case 'direct':
      return { place: toFolderPlace(context, config.repoId), fetched: 'skipped' }
    case 'main':
      return { place: toPlace(await findMainWorktree(context, config)), fetched: 'skipped' }
    case 'existing-worktree': {
      const entry = await requireWorktree(context, config)
      // The base comes from the database row of the worktree and is undefined when there is no
      // row.
      return { place: toPlace(entry, context.db.getWorktree(entry.id)?.base), fetched: 'skipped' }
    }
    case 'branch':
      return prepareBranch(context, config, options)
    case 'new-branch':
      return prepareNewBranch(context, config, name, options)
    case 'pr-branch':
      return preparePrBranch(context, config, options)
    case 'branch-in-place':
      return prepareBranchInPlace(context, config, options)
    case 'new-branch-in-place':
      return prepareNewBranchInPlace(context, config, name, options)
    case 'replace-worktree':
      // The lock spans the checks, the reset and the second listing, so no other holder of it can
      // come between them.
      return withRepoWorktreeLock(context, config.repoPath, () => replaceWorktree(context, config))
    default:
      // The compiler rejects this line as soon as a strategy has no case above. At run time it
      // refuses a value that the types don't know.
      throw new TaskRequestRefusal(`unreachable RepoConfig variant: ${JSON.stringify(config satisfies never)}`)
  }
}

/**
 * Looks only at the database row; whether the folder is still on the disk isn't checked here.
 * Without git there is no branch, head or base, and the id is derived from the resource id.
 */
function toFolderPlace({ db }: PlaceContext, resourceId: string): PreparedPlace {
  const folder = db.getFsResource(resourceId)
  if (!folder) throw new CodedError('location_not_found', `No fs resource: ${resourceId}`, { kind: 'not-found' })
  if (folder.kind !== 'folder') {
    throw new TaskRequestRefusal(
      `fs resource ${resourceId} is a ${folder.kind}, not a folder — it cannot be a working directory`,
    )
  }
  const worktreeId = folderWorktreeId(resourceId)
  return { worktreePath: folder.path, worktreeId, branch: null, head: null, isMainWorktree: true, base: null }
}

async function replaceWorktree(context: PlaceContext, config: RepoConfigOf<'replace-worktree'>): Promise<Prepared> {
  const { git } = context
  const { repoPath, repoId, branch, snapshotId, headRepo } = config
  const base = config.baseBranch || null
  const before = await requireWorktree(context, config)
  // Has to come before the hard reset, which would pull the files away from under a working agent.
  refuseWhileAgentWorks(context, before)
  await git.hardResetToRemote(repoPath, before.path, repoId, branch, snapshotId, headRepo)
  // The base is stored for the branch that was checked out before the reset; the requested branch
  // counts only when there was none.
  if (base) await git.storeBranchBase(repoPath, before.branch ?? branch, base)
  // Listed again, because the entry from before the reset can hold an old branch and head.
  const entry = await requireWorktree(context, config)
  const isOwnFolder = locationKey(entry.path) === locationKey(repoPath)
  return { place: isOwnFolder ? toPlace(entry, base) : toNewPlace(config, entry, base), fetched: 'fast-forwarded' }
}
