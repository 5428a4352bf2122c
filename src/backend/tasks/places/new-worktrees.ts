import type { BranchRecord } from '#common/git/branch-record.ts'
import type { RepoRemote } from '#common/git/network.ts'
import type { HeadRepository, WorktreeEntry } from '#common/git/worktrees.ts'
import { recordOf } from '#common/json/read.ts'
import { resolveLinkProvider } from '#common/providers/addresses/classify-link.ts'
import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { linkMatchesRepo } from '#common/providers/remotes/link-matching.ts'
import { joinOwnerAndProject } from '#common/providers/remotes/link-repos.ts'
import type { PreparedPlace, RepoConfig, RepoConfigOf } from '#common/tasks/repo-config.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { wasDeleted } from '#backend/foundation/files/is-gone.ts'
import { toPlace } from '../locks/worktree-registry.ts'
import { TaskRequestRefusal } from '../service/task-errors.ts'
import { withRepoWorktreeLock } from '../service/task-parts.ts'
import {
  branchIsGone,
  fallbackBaseBranch,
  fetchBranchForSwitch,
  fetchRemoteBranch,
  readDefaultBase,
  readRenamedDefaultBase,
  reportsMissingRef,
  resolveRequestedBranch,
  takenBranchNames,
} from './base-branches.ts'
import { uniqueBranchName } from './branch-names.ts'
import { isAgentAtWork } from './in-place.ts'
import {
  listWorktrees,
  placeRefusal,
  type PlaceContext,
  type PlaceOptions,
  type PrepareOptions,
  type Prepared,
} from './place-context.ts'
import { createAtFreePath } from './worktree-paths.ts'

export const toNewPlace = (
  { repoId, repoPath }: RepoConfig,
  entry: WorktreeEntry,
  base: string | null,
): PreparedPlace => ({
  ...toPlace(entry, base),
  newWorktreeSetup: { repoId, sourcePath: repoPath, worktreePath: entry.path },
})

export async function prepareNewBranch(
  context: PlaceContext,
  config: RepoConfigOf<'new-branch'>,
  generatedName: string,
  options: PrepareOptions,
): Promise<Prepared> {
  const { db, git } = context
  const { begun, creator } = options
  const { repoPath, repoId, upstreamRemote = 'origin' } = config
  // Outside the lock: other launches need not wait for the network.
  const { base, fetched } = await prepareBase(context, config, options)
  const entry = await withRepoWorktreeLock(context, repoPath, async () => {
    const left = begun.name && (await takeOver(context, config, begun.name))
    if (left) return left
    const taken = takenBranchNames(await git.branchList(repoPath))
    // An archived task whose branch was deleted has it made again when it comes back.
    const branch = config.branchName
      ? uniqueBranchName(config.branchName, taken)
      : uniqueBranchName(generatedName, [...taken, ...db.listBranchesOfTasks(repoId)])
    begun.note(branch)
    const created = await createAtFreePath(context, config, branch, (path) =>
      git.worktreeCreate(repoPath, repoId, { path, branch, baseBranch: base, noTrack: true }, creator),
    )
    // The worktree is there, and must reach its task whatever becomes of these.
    try {
      if (base) await git.storeBranchBase(repoPath, branch, base)
      if (upstreamRemote !== 'origin') await git.storePushRemote(repoPath, branch, upstreamRemote)
    } catch (err) {
      context.logger.warn('the base or the remote of a new branch was not stored', { repo: repoPath, branch, err })
    }
    return created
  })
  return { place: toNewPlace(config, entry, base ?? null), fetched }
}

/** The reason of git's own lock while it writes the files of a new worktree. */
const unfinished = 'initializing'

/**
 * Takes over the worktree that an earlier attempt for the same task had created before the back end was killed. An
 * incomplete one is created anew.
 */
async function takeOver(context: PlaceContext, config: RepoConfig, branch: string): Promise<WorktreeEntry | undefined> {
  const { db, git } = context
  const { repoPath, repoId } = config
  const entry = (await listWorktrees(context, config)).find((each) => each.branch === branch)
  if (entry) {
    if (entry.isMainWorktree || db.getTasksForWorktree(entry.id).length > 0) return undefined
    const { reason } = await git.worktreeLockState(repoPath, entry.path)
    if (reason !== unfinished) return entry
    await git.worktreeDelete(repoPath, repoId, entry.path, { force: true, unlock: true })
  }
  // Git refuses when somebody's commits are on it.
  await git.branchDelete(repoPath, branch).catch(() => {})
  return undefined
}

/** The commit from which to create a branch, as recent as possible. */
async function prepareBase(
  context: PlaceContext,
  config: RepoConfigOf<'new-branch'>,
  options: PlaceOptions,
): Promise<{ base?: string; fetched: Prepared['fetched'] }> {
  const { fetchIntent } = options
  const { git, logger } = context
  const { repoPath, baseBranch, baseRefOverride, forkedFrom, upstreamRemote } = config
  const chooseBase = async () =>
    baseBranch ||
    (await (forkedFrom ? git.currentBranch(repoPath) : readDefaultBase(context, repoPath, upstreamRemote)))
  const [chosen, branches] = await Promise.all([chooseBase(), git.branchList(repoPath)])
  const wanted = baseBranch || forkedFrom ? chosen : followedBranch(branches, chosen)
  // Git would cut from there anyway. By its name, what the new branch has of its own can be told.
  if (!wanted) return { base: (await git.currentBranch(repoPath)) ?? undefined, fetched: 'skipped' }

  // Also a branch that was never checked out here.
  const base = resolveRequestedBranch(branches, wanted).exists ? listedName(branches, wanted) : wanted
  const listed = branches.find(({ name }) => name === base)
  let fetched: Prepared['fetched'] = 'skipped'
  if (!baseRefOverride && !forkedFrom) {
    if (listed && !listed.remote) {
      fetched = listed.upstream ? await fetchBranchForSwitch(context, config, base, fetchIntent) : 'no-upstream'
    } else {
      try {
        fetched = (await fetchRemoteBranch(context, config, branches, base, fetchIntent)) ?? fetched
      } catch (err) {
        if (!reportsMissingRef(err)) throw err
        if (!baseBranch && listed) {
          const renamed = await readRenamedDefaultBase(context, repoPath, upstreamRemote, fetchIntent)
          return prepareBase(context, { ...config, baseBranch: renamed ?? base }, options)
        }
      }
    }
  }
  if (!baseBranch && !forkedFrom && listed?.remote) {
    const own = branches.find((branch) => !branch.remote && branch.name === listed.nameWithoutRemote)
    const [here, there] = [`refs/heads/${own?.name}`, `refs/remotes/${base}`]
    // Whoever merges here has that work in their next task also before they push it.
    if (own && !(await git.isAncestor(repoPath, here, there)) && (await git.isAncestor(repoPath, there, here)))
      return { base: own.name, fetched }
  }
  if (listed?.lastCommitHash || (await git.resolveRef(repoPath, base))) return { base, fetched }
  return { ...(await fallbackBaseBranch(context, repoPath, base, logger)), fetched: 'fallback-local' }
}

/**
 * The default branch of the original repository, where `origin` is the person's fork and the local default branch
 * follows the original.
 */
function followedBranch(branches: readonly BranchRecord[], base: string | null | undefined) {
  const name = branches.find((branch) => branch.remote && branch.name === base)?.nameWithoutRemote
  const local = branches.find((branch) => !branch.remote && branch.name === name)
  return local?.upstream && local.upstreamBranch === name && !local.upstreamMissing ? local.upstream : base
}

const listedName = (branches: readonly BranchRecord[], wanted: string) =>
  branches.some(({ name }) => name === wanted)
    ? wanted
    : (resolveRequestedBranch(branches, wanted).createFrom ?? wanted)

function unlessRefIsMissing(err: unknown): undefined {
  if (!reportsMissingRef(err)) throw err
  return undefined
}

const checkOut = (
  context: PlaceContext,
  config: RepoConfig,
  { branch, createFrom }: { branch: string; createFrom?: string },
  { creator }: PrepareOptions,
) =>
  createAtFreePath(context, config, branch, (path) => {
    const fromRemote = createFrom && ({ commitish: createFrom, mode: 'create-from-remote' } as const)
    return context.git.worktreeCreateFromBranch(
      config.repoPath,
      config.repoId,
      { path, branch, ...fromRemote },
      creator,
    )
  })

/**
 * Prepares a worktree for an existing branch. A branch can have only one, so an existing worktree in which no task
 * works is used.
 */
export function prepareBranch(context: PlaceContext, config: RepoConfigOf<'branch'>, options: PrepareOptions) {
  const { db, git } = context
  const { repoPath, branch } = config
  if (!branch) throw new TaskRequestRefusal('Pick a branch for the worktree, or start the task on a new branch.')
  return withRepoWorktreeLock(context, repoPath, async (): Promise<Prepared> => {
    const [worktrees, branches] = await Promise.all([listWorktrees(context, config), git.branchList(repoPath)])
    const { target, createFrom, exists, hasRemote } = resolveRequestedBranch(branches, branch)
    const holder = worktrees.find((entry) => entry.branch === target)
    if (holder && (holder.isMainWorktree || db.getTasksForWorktree(holder.id).length > 0)) {
      throw placeRefusal(
        'BRANCH_IN_USE',
        `Branch '${target}' is already checked out at ${holder.path}. Start the task in that folder, or on a new branch.`,
      )
    }
    if (holder && isFolder(holder.path)) {
      if (!(await git.isWorktreeHalfWritten(repoPath, holder.path))) {
        const mayMove = hasRemote && !isAgentAtWork(context, holder)
        const fetched = mayMove ? await fetchBranchForSwitch(context, config, target, options.fetchIntent) : 'skipped'
        const head = await git.resolveRef(holder.path, 'HEAD')
        return { place: { ...toPlace(holder, db.getWorktree(holder.id)?.base), head }, fetched }
      }
      // An agent would take the missing files for deleted ones.
      await git.worktreeDelete(repoPath, config.repoId, holder.path, { force: true, unlock: true })
    }

    const source = exists ? createFrom : await findOnOrigin(context, config, branches, options)
    let fetched: Prepared['fetched'] = exists ? 'no-upstream' : 'fast-forwarded'
    if (createFrom) fetched = (await fetchRemoteBranch(context, config, branches, createFrom, options.fetchIntent))!
    else if (hasRemote) fetched = await fetchBranchForSwitch(context, config, target, options.fetchIntent)
    const entry = await checkOut(context, config, { branch: target, createFrom: source }, options).catch(
      (err: unknown) => makeVanishedAgain(context, config, target, err),
    )
    return { place: toNewPlace(config, entry, db.getWorktree(entry.id)?.base ?? null), fetched }
  })
}

/** Creates a worktree again whose folder was deleted by hand, because git still reserves the branch for it. */
async function makeVanishedAgain(
  { db, git }: PlaceContext,
  { repoPath, repoId }: RepoConfig,
  branch: string,
  failure: unknown,
): Promise<WorktreeEntry> {
  // Git says the second when the new folder would be that very one.
  const isHeld = (err: unknown) => ['BRANCH_IN_USE', 'PATH_NOT_FOUND'].includes(String(recordOf(err)?.code))
  for (const { id, path, branch: held } of isHeld(failure) ? db.listWorktrees(repoId) : []) {
    if (held !== branch || !path || !wasDeleted(path)) continue
    try {
      const made = (await git.worktreeRecreate(repoPath, repoId, id)).worktrees.find((entry) => entry.id === id)
      if (made) return made
    } catch (err) {
      // It was an earlier one of the branch.
      if (!isHeld(err)) throw err
    }
  }
  throw failure
}

/** Finds a branch on the remote that was never fetched, such as a colleague's. */
async function findOnOrigin(
  context: PlaceContext,
  config: RepoConfigOf<'branch'>,
  branches: readonly BranchRecord[],
  { fetchIntent }: PlaceOptions,
): Promise<string> {
  const source = `origin/${config.branch}`
  if (await fetchRemoteBranch(context, config, branches, source, fetchIntent).catch(unlessRefIsMissing)) return source
  throw branchIsGone(context, config, config.branch)
}

/** The pull request's own repository, where `origin` is a fork of it. Both may have a branch with that name. */
async function findForkedRepository(
  { git }: PlaceContext,
  { repoPath, prUrl, prProviderId }: RepoConfigOf<'pr-branch'>,
  { pullRequests }: PrepareOptions,
): Promise<HeadRepository | undefined> {
  const links = prUrl ? [{ url: prUrl, provider: prProviderId }] : pullRequests
  const holders = (await git.listRemotes(repoPath)).filter((remote) => links.some((link) => liesOn(link, remote)))
  if (!holders[0] || holders.some(({ name }) => name === 'origin')) return undefined
  const { owner = '', url } = holders[0]
  return { owner, cloneHttps: url, cloneSsh: url }
}

function liesOn(link: { url: string; provider?: string }, remote: RepoRemote): boolean {
  const providerId = resolveLinkProvider(link)
  const { owner, project, repo } = parseItemLink(link.url, providerId) ?? {}
  const item = { url: link.url, repoName: repo, repoOwner: owner && joinOwnerAndProject(owner, project) }
  return providerId !== undefined && repo !== undefined && linkMatchesRepo(item, [remote], providerId)
}

/**
 * Brings a worktree to the present head of its pull request, unless somebody has changed or is changing something
 * there.
 */
async function followPullRequest(
  context: PlaceContext,
  { repoPath, repoId }: RepoConfig,
  worktree: WorktreeEntry,
  newHead: string,
): Promise<WorktreeEntry> {
  const { git, logger } = context
  try {
    const { head, dirty } = await git.getWorktreeSnapshot(worktree.path, { ignoreUntracked: true })
    if (dirty || head !== worktree.head || isAgentAtWork(context, worktree)) return worktree
    await git.resetWorktreeKeepingLocalChanges(repoPath, repoId, worktree.path, newHead)
    return { ...worktree, head: newHead }
  } catch (err) {
    logger.warn('a worktree could not follow its pull request', { worktreePath: worktree.path, err })
    return worktree
  }
}

/**
 * Prepares a worktree for the branch of a pull request. A branch can have only one, so an existing worktree is used.
 */
export function preparePrBranch(context: PlaceContext, config: RepoConfigOf<'pr-branch'>, options: PrepareOptions) {
  const { git, events } = context
  const { repoPath, repoId, branch: headBranch } = config
  const base = config.baseBranch || null
  return withRepoWorktreeLock(context, repoPath, async (): Promise<Prepared> => {
    const headRepo = config.headRepo ?? (await findForkedRepository(context, config, options))
    const prepared = await git
      .preparePullRequestBranch(repoPath, repoId, headBranch, headRepo, options.fetchIntent)
      .catch((err: unknown) => Promise.reject(reportsMissingRef(err) ? branchIsGone(context, config, headBranch) : err))
    const { worktree, newHead, fetched, createFrom, diverged } = prepared
    // Whoever waits at the page is asked before there is anything. Otherwise the task is there, and its agent waits.
    if (options.fetchIntent === 'user' && options.creator.createdBy === 'user') {
      const revision = newHead ?? createFrom ?? prepared.branch
      const upstream = createFrom === undefined ? prepared.branch : undefined
      await context.placeTrust.assertMayRun([repoPath], { revision, branch: upstream })
    }
    const branch = diverged
      ? uniqueBranchName(`${prepared.branch}-pr`, await git.listLocalBranchNames(repoPath))
      : prepared.branch
    const entry =
      (worktree && newHead ? await followPullRequest(context, config, worktree, newHead) : worktree) ??
      (await checkOut(context, config, { branch, createFrom }, options).catch((err: unknown) =>
        makeVanishedAgain(context, config, branch, err),
      ))
    if (base) await git.storeBranchBase(repoPath, branch, base)
    if (diverged) events.emit('pr-branch-diverted', { repoId, repoPath, branch: prepared.branch, divertedTo: branch })
    if (worktree) return { place: toPlace(entry, base), fetched: entry.head === newHead ? 'fast-forwarded' : fetched }
    return { place: toNewPlace(config, entry, base), fetched }
  })
}
