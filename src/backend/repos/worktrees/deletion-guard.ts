import { glob } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { UnpushedWork, WorktreeDeletionGuard, WorktreeLock } from '#common/git/deletion-guard.ts'
import { known } from '#common/git/reading.ts'
import { isZeroSha } from '#common/git/revisions.ts'
import { taskIdOfLockReason } from '#common/git/worktree-lock-reason.ts'
import { wasDeleted } from '#backend/foundation/files/is-gone.ts'
import { goOnWithout, readingOf } from '#backend/git/providers/failed-reads.ts'
import { headsPrefix, remotesPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey, normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import { listHiddenEdits } from '../facade/hidden-edits.ts'
import { withinBudget } from '../facade/read-budget.ts'
import { runGit } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { findPushDestination } from '../network/push.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { holdsOwnWork, listIgnoredAtRisk } from './ignored-at-risk.ts'
import { findRegisteredWorktree } from './listing.ts'
import { worktreeIdOf } from './worktree-entry.ts'
import { exists, findAdminEntry } from './worktree-folder.ts'

/** A folder, and git's entry for it where git has one. */
export interface GuardedPlace {
  repoId: string
  path: string
  worktree: GitWorktree | undefined
  /** Git says so, which looks further than `.gitmodules`. */
  hasSubmodules?: boolean
}

type GuardParts = Pick<GitServiceParts, 'lib' | 'db'>

type WorkAtStake = Pick<WorktreeDeletionGuard, 'uncommittedFiles' | 'ignoredFiles' | 'unpushed'>

const unreadable: WorkAtStake = { uncommittedFiles: 0, unpushed: { kind: 'unavailable' } }
const noBranchWork: UnpushedWork = { kind: 'no-upstream', localCommits: 0 }

export const lockReasonOf = ({ locked }: GitWorktree): string | undefined =>
  typeof locked === 'string' ? locked : undefined

const headOf = (worktree: GitWorktree | undefined) => (worktree?.sha && !isZeroSha(worktree.sha) ? worktree.sha : null)

/** A bare repository is known by one of its worktrees, which then has to stay as a main worktree does. */
export const isOwnFolder = (db: AppDatabase, { path, worktree }: GuardedPlace): boolean =>
  worktree?.isDefault === true || db.getRepos().some((repo) => locationKey(repo.path) === locationKey(path))

/** Everything is read afresh: somebody is about to act on it. */
export async function inspectDeletion(
  parts: GuardParts,
  repo: RepositoryHandle,
  repoId: string,
  asked: string,
  excludeTaskId?: string,
): Promise<WorktreeDeletionGuard> {
  const worktree = await findRegisteredWorktree(repo, asked)
  const place = { repoId, path: normalizeLocation(worktree?.path ?? asked), worktree }
  return {
    ...describeUninspected(parts.db, place, excludeTaskId),
    ...(await readWorkAtStake(parts, repo, place, true)),
  }
}

/** The guard as far as it is known without running git in the worktree. */
export function describeUninspected(
  db: AppDatabase,
  place: GuardedPlace,
  excludeTaskId?: string,
): WorktreeDeletionGuard {
  const { repoId, path, worktree } = place
  const worktreeId = worktreeIdOf(repoId, path)
  return {
    repoId,
    worktreeId,
    worktreePath: path,
    isMainWorktree: isOwnFolder(db, place),
    ...(!db.getWorktree(worktreeId)?.createdBy && { madeByHand: true }),
    lock: worktree?.locked ? describeLock(db, lockReasonOf(worktree) ?? null, excludeTaskId) : null,
    otherTasks: db.getTasksForWorktree(worktreeId).filter(({ taskId }) => taskId !== excludeTaskId),
    branch: worktree?.branchName ?? null,
    headSha: headOf(worktree),
    ...unreadable,
  }
}

function describeLock(db: AppDatabase, reason: string | null, askingTaskId: string | undefined): WorktreeLock {
  const taskId = taskIdOfLockReason(reason)
  if (taskId === undefined) return { kind: 'foreign', reason, task: null }
  const holder = db.getTask(taskId)
  // A task that this profile does not know may be another profile's, and at work.
  if (!holder) return { kind: 'task', reason, task: null }
  const kind = taskId === askingTaskId ? 'ownTask' : holder.status === 'archived' ? 'staleTask' : 'task'
  return { kind, reason, task: { taskId, taskName: holder.name } }
}

/** Without `ofBranch`, only what goes with the folder: a branch that stays loses nothing. */
export async function readWorkAtStake(
  parts: GuardParts,
  repo: RepositoryHandle,
  place: GuardedPlace,
  ofBranch: boolean,
): Promise<WorkAtStake> {
  const { lib } = parts
  const { path, worktree } = place
  const isOnDisk = await exists(path)
  if (isOnDisk ? !worktree || worktree.prunable : worktree && !wasDeleted(path)) return unreadable
  const checkout = isOnDisk ? lib.forRepo(path) : undefined
  const head = headOf(worktree)

  async function readUnpushed(): Promise<UnpushedWork> {
    if (!head) return noBranchWork
    const branch = worktree?.branchName
    if (!branch) {
      const own = await readingOf(countOnlyAt(lib, repo, head))
      return { kind: 'detached', localCommits: own.is === 'known' ? own.value : null }
    }
    if (!ofBranch) return noBranchWork
    const work = await readingOf(readBranchWork(lib, repo, checkout, branch, head))
    return work.is === 'known' ? work.value : { kind: 'no-upstream', localCommits: null }
  }

  async function listFiles(from: RepositoryHandle) {
    const [{ files }, hidden, submodules, ignored] = await Promise.all([
      from.status.getStatus({ branch: false, force: true, untracked: 'all' }),
      listHiddenEdits(lib, from),
      listSubmodulesAtRisk(lib, repo, place),
      listIgnoredAtRisk(parts, repo, path),
    ])
    const changed = files.map((file) => file.path)
    const uncommitted = new Set([...changed, ...hidden, ...submodules, ...ignored.repositories, ...ignored.files])
    return {
      uncommittedFiles: uncommitted.size,
      ...(ignored.files.length > 0 && { ignoredFiles: ignored.files }),
    }
  }

  const [files, unpushed] = await Promise.all([
    checkout ? readingOf(listFiles(checkout)) : known({ uncommittedFiles: 0 }),
    readUnpushed(),
  ])
  if (files.is === 'known') return { ...files.value, unpushed }
  return { uncommittedFiles: 0, unpushed: { kind: 'unavailable', reason: files.reason } }
}

/**
 * A worktree's submodules are clones of its own and go with it, and so does a repository that was committed without being
 * one. Their unpushed commits show in no status once the worktree has committed them, and their changes none where they are
 * configured as ignored.
 */
async function listSubmodulesAtRisk(
  lib: GitLibrary,
  repo: RepositoryHandle,
  { path, hasSubmodules }: GuardedPlace,
): Promise<string[]> {
  const left = hasSubmodules ? await listUnpushedClones(lib, repo, path) : []
  return [...(await listRepositoriesAtRisk(lib, path)), ...left]
}

async function listRepositoriesAtRisk(lib: GitLibrary, root: string, within = ''): Promise<string[]> {
  const { stdout } = await runGit(lib, join(root, within), ['--git-dir=.git', '--work-tree=.', 'ls-files', '-sz'])
  const atRisk: string[] = []
  for (const [, name] of stdout.matchAll(/(?<=^|\0)160000 \w+ \d\t([^\0]+)/g)) {
    const place = `${within}${name}`
    if (!(await exists(join(root, place, '.git')))) continue
    if (await holdsOwnWork(lib, join(root, place))) atRisk.push(place)
    atRisk.push(...(await listRepositoriesAtRisk(lib, root, `${place}/`)))
  }
  return atRisk
}

/** The git directories of submodules stay when another branch is checked out that has none. */
async function listUnpushedClones(lib: GitLibrary, repo: RepositoryHandle, path: string): Promise<string[]> {
  const adminEntry = await findAdminEntry(await lib.provider.findCommonGitDir(repo.path), path)
  const unpushed: string[] = []
  for await (const objects of glob('modules/**/objects', { cwd: adminEntry })) {
    const clone = join(adminEntry!, dirname(objects))
    const args = [`--git-dir=${clone}`, '--work-tree=.', 'rev-list', '-n1', '--all', '--not', '--remotes', '--tags']
    if ((await runGit(lib, repo.path, args)).stdout) unpushed.push(clone)
  }
  return unpushed
}

async function readBranchWork(
  lib: GitLibrary,
  repo: RepositoryHandle,
  checkout: RepositoryHandle | undefined,
  name: string,
  head: string,
): Promise<UnpushedWork> {
  const branch = await repo.branches.getBranch(name, { force: true })
  // A branch that merely tracks its base is not published there, wherever its own commits go.
  if (branch?.upstream && (await findPushDestination(repo, branch))?.remote === branch.upstream.remote) {
    if (branch.sha !== head) return { kind: 'counts', aheadBy: null }
    const { name: upstream, state } = branch.upstream
    // After a colleague's rebase the remote has the same changes in other commits.
    const isRewritten =
      state.ahead > 0 &&
      state.behind > 0 &&
      (await repo.landed.findUnlanded(head, remotesPrefix + upstream)).is === 'landed'
    return { kind: 'counts', aheadBy: isRewritten ? 0 : state.ahead }
  }

  const own = await countOnlyAt(lib, repo, head, name)
  if (!own || !checkout) return { kind: 'no-upstream', localCommits: own }
  const base = await findBase(checkout, name)
  // The default branch is its own base, and has not landed anywhere by that.
  if (!base || base === name || base === headsPrefix + name) return { kind: 'no-upstream', localCommits: own }
  const landing = await repo.landed.findUnlanded(head, base)
  // What can't be told counts as not landed.
  if (landing.is === 'unknown') return { kind: 'no-upstream', localCommits: own }
  if (landing.is === 'landed') return { kind: 'no-upstream', localCommits: 0, landedOn: shortRefName(base) }
  return { kind: 'no-upstream', localCommits: Math.min(landing.commits.length, own) }
}

export const findBase = (checkout: RepositoryHandle, branch: string): Promise<string | undefined> =>
  withinBudget(async (signal) => (await checkout.branches.getAheadOfBase(branch, {}, signal)).base?.ref).catch(
    goOnWithout('the base of a branch'),
  )

/** The commits up to `head` that no branch, tag or remote holds, `ownBranch` aside. */
async function countOnlyAt(lib: GitLibrary, repo: RepositoryHandle, head: string, ownBranch?: string): Promise<number> {
  const holders = [...(ownBranch ? [`--exclude=${ownBranch}`] : []), '--branches', '--tags', '--remotes']
  return Number((await runGit(lib, repo.path, ['rev-list', '--count', head, '--not', ...holders, '--'])).stdout)
}
