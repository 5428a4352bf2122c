import { isAbsolute, join } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type {
  WorktreeCreateAnswer,
  WorktreeCreateRequest,
  WorktreeEntry,
  WorktreeFromBranchRequest,
} from '#common/git/worktrees.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { ownCheckoutSettings, parallelCheckout } from '#backend/git/providers/worktrees/parallel-checkout.ts'
import type { CreateWorktreeOptions } from '#backend/git/providers/worktrees/worktrees.ts'
import { locationKey, normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import type { FoundWorktree } from '#backend/storage/tables/worktrees.ts'
import { commandFailed, GitCommandError, hasGitErrorCode } from '../errors/git-command-error.ts'
import { repoHasNoCommits } from '../errors/reason-mappings.ts'
import { branchRevision } from '../facade/branch-revision.ts'
import { configEnvironment } from '../facade/config-environment.ts'
import { refusePaused } from '../facade/refuse-paused.ts'
import { withCodedErrors } from '../facade/repository-operation.ts'
import { switchBranch } from '../facade/switch-branch.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { isHalfWritten } from './half-written.ts'
import { findRegisteredWorktree, type WorktreeListing } from './listing.ts'
import type { PathTurns } from './path-turns.ts'
import { removeWorktree } from './removal.ts'
import { findAtPath, worktreeIdOf } from './worktree-entry.ts'
import { exists, isOccupied, moveOrphanAside } from './worktree-folder.ts'

/** What the worktree's row is to remember. A worktree is the person's unless an agent's session is named. */
export type WorktreeOrigin = Partial<Pick<FoundWorktree, 'base' | 'createdBy' | 'sessionId'>>

/** Noted from before git makes the worktree until all that lay only in the former one of its branch is back. */
export interface ReturningWorktree {
  repoId: string
  path: string
  branch: string
}

export interface WorktreeCreation {
  create: (
    repo: RepositoryHandle,
    repoId: string,
    request: WorktreeCreateRequest,
    origin?: WorktreeOrigin,
    options?: Pick<CreateWorktreeOptions, 'restoresBranch'>,
  ) => Promise<WorktreeCreateAnswer>
  createFromBranch: (
    repo: RepositoryHandle,
    repoId: string,
    request: WorktreeFromBranchRequest,
    origin?: WorktreeOrigin,
  ) => Promise<WorktreeCreateAnswer>
  /** Goes on with what the end of the last back end has cut off. Answers the worktree, unless there is none. */
  finishReturn: (repo: RepositoryHandle, returning: ReturningWorktree) => Promise<WorktreeEntry | undefined>
}

interface CreatePlan {
  path: string
  add: CreateWorktreeOptions
  /** Takes over the worktree that is at the path, and answers whether that changed it. */
  adopt(existing: WorktreeEntry): Promise<boolean>
  /** Set for a branch that may have had a worktree before: what lay only there comes back. */
  returningBranch: string | undefined
  origin: WorktreeOrigin
}

/** Raises git's own failure first: a repository that git refuses, such as for its owner, would look like one without commits. */
async function noCommitsError(repo: RepositoryHandle, stderr?: string): Promise<GitCommandError> {
  await repo.status.readStatus({ untracked: 'no', branch: false })
  return repoHasNoCommits(stderr)
}

/** After these the branch is not the failed create's own. */
const branchIsNotOurs = /a branch named '.*' already exists|not a valid branch name|cannot lock ref/i

export const withoutHeadsPrefix = (branch: string): string => branch.replace(/^refs\/heads\//, '')

export function createWorktreeCreation(
  { lib, db, logger, credentials, removed }: Pick<GitServiceParts, 'lib' | 'db' | 'logger' | 'credentials' | 'removed'>,
  listing: WorktreeListing,
  turns: PathTurns,
): WorktreeCreation {
  /** One at a time for each path: the folder is there long before its files. */
  const queue = createKeyedQueue()

  const noteIdOf = ({ repoId, path }: ReturningWorktree) => `worktree-return ${worktreeIdOf(repoId, path)}`

  async function putBack(repo: RepositoryHandle, returning: ReturningWorktree): Promise<void> {
    const isBack = await turns.run(returning.path, async () => {
      // It was removed again meanwhile, and the next one gets what lay there.
      if (!(await exists(join(returning.path, '.git')))) return true
      return removed.putBack(repo, returning)
    })
    if (isBack && !db.isClosed()) db.endBegunWork(noteIdOf(returning))
  }

  async function checkoutTuning(repo: RepositoryHandle) {
    const env = await credentials.gitCredentialEnvironment()
    if (parallelCheckout.length === 0) return { timeout: 0, env }
    const own = await repo.config.getConfigRegexAll(ownCheckoutSettings).catch((err: unknown) => {
      logger.debug('checkout tuning read failed; leaving parallel checkout to the user', { err })
    })
    return { timeout: 0, env: own?.size === 0 ? { ...env, ...configEnvironment(parallelCheckout, process.env) } : env }
  }

  /** Only a branch that is provably unused goes. */
  async function removeLeftBranch(repo: RepositoryHandle, branch: string, base = 'HEAD'): Promise<void> {
    try {
      const [tip, start] = await Promise.all(
        [`refs/heads/${branch}`, base].map((ref) => repo.refs.validateReference(ref, { force: true })),
      )
      const worktrees = await repo.worktrees.getWorktrees({ force: true })
      if (tip && tip === start && !worktrees.some(({ branchName }) => branchName === branch))
        await repo.branches.deleteLocalBranch(branch, { force: true })
    } catch (err) {
      logger.warn('removing the branch a failed worktree create left behind failed', {
        repoPath: repo.path,
        branch,
        err,
      })
    }
  }

  /**
   * Whether a new worktree is whole. Then git failed only by the status of the person's `post-checkout` hook, which
   * runs last and undoes nothing.
   */
  async function isWhole(path: string): Promise<boolean> {
    const options = { untracked: 'no', branch: false, force: true } as const
    return (await lib.forRepo(path).status.getStatus(options)).files.length === 0
  }

  /** False when the path is taken. */
  async function tryAdd(
    repo: RepositoryHandle,
    path: string,
    add: CreatePlan['add'],
    returning?: ReturningWorktree,
  ): Promise<boolean> {
    // Git would create the branch first, or fail on it, and only then look at the path.
    if (await isOccupied(path)) return false
    if (returning) db.noteBegunWork('worktree-return', noteIdOf(returning), returning)
    const tuning = await checkoutTuning(repo)
    // Newer gits would start a branch without history there, which shares nothing with the first commit to come.
    if (!add.commitish && !(await repo.refs.validateReference('HEAD'))) throw await noCommitsError(repo)
    // Without a new branch, the name says which one is to be checked out.
    const commitish = add.createBranch && add.commitish && (await branchRevision(repo, add.commitish))
    try {
      const options = commitish ? { ...add, commitish } : add
      await withCodedErrors(lib, repo.path, () => repo.worktrees.createWorktree(path, options, tuning))
      return true
    } catch (err) {
      if (!(err instanceof GitCommandError) || hasGitErrorCode(err, 'CANCELLED', 'REPO_UNTRUSTED')) throw err
      const { code, message, stderr, data } = err as GitCommandError
      if (add.createBranch && !branchIsNotOurs.test(`${message}\n${stderr}`))
        await removeLeftBranch(repo, add.createBranch, add.commitish)
      if (code === 'WORKTREE_PATH_EXISTS') return false
      if (await findRegisteredWorktree(repo, path)) {
        if (await isWhole(path)) {
          logger.warn('the post-checkout hook of a new worktree failed', { path, stderr })
          return true
        }
        throw new GitCommandError(
          code,
          `A worktree is registered at the requested path, but Git reported an error. Details: ${message}`,
          { stderr, data },
        )
      }
      throw (await repo.branches.getBranches()).values.some(({ sha }) => sha) ? err : await noCommitsError(repo, stderr)
    }
  }

  /** Answers whether it was. What is there goes aside like any worktree, in case that somebody has worked there since. */
  async function remakeHalfWritten(repo: RepositoryHandle, repoId: string, path: string): Promise<boolean> {
    if (!(await isHalfWritten(lib, repo, path))) return false
    const worktree = await findRegisteredWorktree(repo, path)
    if (!worktree?.branchName) return false
    logger.warn('making a worktree anew that was left half written', { path })
    const facts = { isForced: true, losesCommits: false, taskIds: [] }
    await removeWorktree({ lib, removed }, repo, { repoId, path, worktree }, facts)
    return tryAdd(repo, path, { commitish: worktree.branchName })
  }

  async function createOrAdopt(
    repo: RepositoryHandle,
    repoId: string,
    plan: CreatePlan,
  ): Promise<WorktreeCreateAnswer> {
    if (!isAbsolute(plan.path)) throw invalidRequest(`The path of a worktree must be absolute: ${plan.path}`)
    refuseOptionLike(plan.add.createBranch, plan.add.commitish)
    return queue.run(locationKey(plan.path), async () => {
      await turns.untilFree(plan.path)
      // Otherwise the one after the start could take git's entry of the new worktree for that of the removed one.
      await removed.finishAt(repo, plan.path)
      return createOrAdoptAlone(repo, repoId, plan)
    })
  }

  async function createOrAdoptAlone(
    repo: RepositoryHandle,
    repoId: string,
    plan: CreatePlan,
  ): Promise<WorktreeCreateAnswer> {
    const path = normalizeLocation(plan.path)
    const returning = plan.returningBranch === undefined ? undefined : { repoId, path, branch: plan.returningBranch }
    const finish = async (adopted: boolean, unchanged?: WorktreeEntry[]) => {
      const worktrees = unchanged ?? (await listing.list(repo, repoId))
      const entry = await findAtPath(worktrees, path)
      if (entry && !adopted) db.forgetWorktreeOrigin(entry.id, entry.branch)
      record(entry, adopted ? {} : { createdBy: 'user', ...plan.origin })
      if (!adopted && returning) await putBack(repo, returning)
      if (!unchanged) listing.announce(repo, worktrees)
      return { worktrees, adopted }
    }
    if (await tryAdd(repo, path, plan.add, returning)) return finish(false)

    const worktrees = await listing.list(repo, repoId, { fresh: true })
    const existing = await findAtPath(worktrees, path)
    if (existing) {
      const isRemade = await remakeHalfWritten(repo, repoId, path)
      return finish(!isRemade, (await plan.adopt(existing)) ? undefined : worktrees)
    }

    const movedTo = await moveOrphanAside(await lib.provider.findCommonGitDir(repo.path), path)
    if (movedTo) logger.warn('moved an orphaned worktree folder aside', { path, movedTo })
    if (movedTo && (await tryAdd(repo, path, plan.add, returning)))
      return { ...(await finish(false)), earlierFiles: movedTo }
    throw new GitCommandError(
      'WORKTREE_PATH_EXISTS',
      `Path exists but is not a git-tracked worktree; remove it manually or pick a different location: ${path}`,
    )
  }

  /** Records the worktree, so that it can be made again whenever it goes. */
  function record(
    entry: WorktreeEntry | undefined,
    { base = null, createdBy = null, sessionId = null }: WorktreeOrigin,
  ): void {
    if (!entry || !db.getRepos().some((known) => known.id === entry.repoId)) return
    const { id, repoId, path, branch, head, isMainWorktree: isMain } = entry
    db.upsertWorktree({ id, repoId, path, branch, head: head || null, isMain, base, createdBy, sessionId })
  }

  return {
    create: (repo, repoId, { path, branch, baseBranch, noTrack }, origin, options) =>
      createOrAdopt(repo, repoId, {
        path,
        add: { ...options, createBranch: branch, commitish: baseBranch, noTracking: noTrack },
        origin: { base: baseBranch, ...origin },
        returningBranch: options?.restoresBranch ? branch : undefined,
        async adopt(existing) {
          if (existing.branch !== null) return false
          const worktree = lib.forRepo(existing.path)
          // A paused rebase detaches it, too.
          await refusePaused(worktree)
          await worktree.operations.checkout('HEAD', { createBranch: branch })
          return true
        },
      }),

    createFromBranch(repo, repoId, { path, branch: given, commitish, mode }, origin = {}) {
      const branch = withoutHeadsPrefix(given)
      const fromRemote = mode === 'create-from-remote'
      return createOrAdopt(repo, repoId, {
        path,
        add: { createBranch: fromRemote ? branch : undefined, commitish: commitish ?? branch },
        origin,
        returningBranch: branch,
        async adopt(existing) {
          if (fromRemote)
            throw commandFailed(
              `Path exists but a local branch '${branch}' does not; refusing to adopt for create-from-remote: ${path}`,
            )
          if (existing.branch === branch) return false
          await switchBranch(lib, lib.forRepo(existing.path), branch)
          return true
        },
      })
    },

    finishReturn: (repo, returning) =>
      queue.run(locationKey(returning.path), async () => {
        const { repoId, path, branch } = returning
        const find = async () => findAtPath(await listing.list(repo, repoId, { fresh: true }), path)
        if ((await find())?.branch === branch) await remakeHalfWritten(repo, repoId, path)
        const worktree = await find()
        if (worktree?.branch === branch) await putBack(repo, returning)
        else db.endBegunWork(noteIdOf(returning))
        return worktree
      }),
  }
}
