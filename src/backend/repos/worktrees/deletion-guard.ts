import { join } from 'node:path'
import type { UnpushedWork, WorktreeDeletionGuard, WorktreeLock } from '#common/git/deletion-guard.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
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
import { byteName, readableName } from '../checkout/place.ts'
import { findPushDestination } from '../network/push.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { readCheckoutFiles, readIndexMarks, type CheckoutFiles } from './checkout-files.ts'
import { markFiles, markOf } from './file-marks.ts'
import { measureLarge, readOwnWork, sortIgnoredFiles } from './ignored-files.ts'
import { findUnpushed, listClones, listSubmodulePaths } from './removed/submodules.ts'
import { readRepositoryFacts, type RepositoryFacts } from './repository-facts.ts'
import { worktreeIdOf } from './worktree-entry.ts'
import { exists, findAdminEntry } from './worktree-folder.ts'

const inspectedAtOnce = 8

/** A folder, and git's entry for it where git has one. */
export interface GuardedPlace {
  repoId: string
  path: string
  worktree: GitWorktree | undefined
  /** Git says so, which looks further than `.gitmodules`. */
  hasSubmodules?: boolean
}

type GuardParts = Pick<GitServiceParts, 'lib' | 'db' | 'removed'>

type WorkAtStake = Pick<
  WorktreeDeletionGuard,
  'uncommittedFiles' | 'fileMarks' | 'ignoredFiles' | 'largeRemains' | 'unpushed'
>

const unreadable: WorkAtStake = { uncommittedFiles: 0, fileMarks: null, unpushed: { kind: 'unavailable' } }
const noBranchWork: UnpushedWork = { kind: 'no-upstream', localCommits: 0 }

export const lockReasonOf = ({ locked }: GitWorktree): string | undefined =>
  typeof locked === 'string' ? locked : undefined

const headOf = (worktree: GitWorktree | undefined) => (worktree?.sha && !isZeroSha(worktree.sha) ? worktree.sha : null)

/** A bare repository is known by one of its worktrees, which then has to stay as a main worktree does. */
export const isOwnFolder = (db: AppDatabase, { path, worktree }: GuardedPlace): boolean =>
  worktree?.isDefault === true || db.getRepos().some((repo) => locationKey(repo.path) === locationKey(path))

export interface InspectedPlace {
  path: string
  /** A task whose binding and lock are no reason to keep the worktree. */
  excludeTaskId?: string | undefined
}

/** Everything is read afresh, and the repository once for all of them: somebody is about to act on it. */
export async function inspectDeletions(
  parts: GuardParts,
  repo: RepositoryHandle,
  repoId: string,
  places: readonly InspectedPlace[],
): Promise<PromiseSettledResult<WorktreeDeletionGuard>[]> {
  parts.lib.provider.git.expectReads(places.length)
  const facts = await readRepositoryFacts(parts.lib, repo)
  return mapSettledWithConcurrency(places, inspectedAtOnce, async ({ path: asked, excludeTaskId }) => {
    const worktree = await facts.findWorktree(asked)
    const place = { repoId, path: normalizeLocation(worktree?.path ?? asked), worktree }
    return {
      ...describeUninspected(parts.db, place, excludeTaskId),
      ...(await readWorkAtStake(parts, repo, place, { ofBranch: true, facts })),
    }
  })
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

interface WorkOptions {
  /** The branch goes as well. Otherwise only what goes with the folder counts: a branch that stays loses nothing. */
  ofBranch: boolean
  facts?: RepositoryFacts
}

export async function readWorkAtStake(
  parts: GuardParts,
  repo: RepositoryHandle,
  place: GuardedPlace,
  options: WorkOptions,
): Promise<WorkAtStake> {
  return (await lookThrough(parts, repo, place, options)).work
}

/** With git's entry of the worktree as it is now. */
export async function lookThrough(
  parts: GuardParts,
  repo: RepositoryHandle,
  place: GuardedPlace,
  { ofBranch, facts }: WorkOptions,
): Promise<{ work: WorkAtStake; worktree: GitWorktree | undefined }> {
  const { path, worktree } = place
  const isOnDisk = await exists(path)
  if (isOnDisk ? !worktree || worktree.prunable : worktree && !wasDeleted(path)) return { work: unreadable, worktree }
  const checkout = isOnDisk ? parts.lib.forRepo(path) : undefined
  const readUnpushed = (at: GitWorktree | undefined) =>
    readUnpushedWork(
      parts.lib,
      repo,
      checkout,
      at,
      ofBranch ? (facts ?? readRepositoryFacts(parts.lib, repo)) : undefined,
    )
  // What is listed may be older than what is seen now.
  const early = ofBranch || !checkout ? readUnpushed(worktree) : undefined
  const files = checkout && (await readingOf(readFilesAtStake(parts, repo, checkout, place, ofBranch)))
  if (files?.is === 'unknown') {
    await early?.catch(() => {})
    return { work: { ...unreadable, unpushed: { kind: 'unavailable', reason: files.reason } }, worktree }
  }
  const { head, branch, ...counted } = files?.value ?? { uncommittedFiles: 0, fileMarks: {} }
  const now = worktree && head ? { ...worktree, sha: head, branchName: branch ?? undefined } : worktree
  return { work: { ...counted, unpushed: await (early ?? readUnpushed(now)) }, worktree: now }
}

async function readUnpushedWork(
  lib: GitLibrary,
  repo: RepositoryHandle,
  checkout: RepositoryHandle | undefined,
  worktree: GitWorktree | undefined,
  ofBranch: RepositoryFacts | Promise<RepositoryFacts> | undefined,
): Promise<UnpushedWork> {
  const head = headOf(worktree)
  if (!head) return noBranchWork
  const branch = worktree?.branchName
  if (!branch) {
    const own = await readingOf(countOnlyAt(lib, repo, head))
    return { kind: 'detached', localCommits: own.is === 'known' ? own.value : null }
  }
  if (!ofBranch) return noBranchWork
  const work = await readingOf(readBranchWork(lib, repo, checkout, branch, head, await ofBranch))
  return work.is === 'known' ? work.value : { kind: 'no-upstream', localCommits: null }
}

async function readFilesAtStake(
  { lib, removed }: GuardParts,
  repo: RepositoryHandle,
  checkout: RepositoryHandle,
  place: GuardedPlace,
  isMeasured: boolean,
) {
  const { path, worktree } = place
  const [found, marks, canKeep] = await Promise.all([
    readCheckoutFiles(lib, path),
    readIndexMarks(path, headOf(worktree)),
    removed.canKeep(repo, path),
  ])
  const [hidden, submodules, ignored, cloned] = await Promise.all([
    marks.hidden ? listHiddenEdits(lib, checkout) : [],
    readSubmodulesAtRisk(lib, repo, place, marks),
    sortIgnoredFiles(lib, path, found),
    readNewRepositories(lib, path, found),
  ])
  const lost = [...ignored.unreadable, ...(canKeep ? [] : ignored.onlyHere)]
  const repositories = new Map([...submodules, ...ignored.repositories, ...cloned])
  const files = new Map([...[...hidden, ...lost].map((name) => [byteName(name), undefined] as const), ...found.changed])
  for (const name of repositories.keys()) files.delete(byteName(name))
  const largeRemains = isMeasured && canKeep ? await measureLarge(path, ignored.onlyHere) : undefined
  return {
    head: found.head,
    branch: found.branch,
    uncommittedFiles: files.size + repositories.size,
    fileMarks: {
      ...(files.size > 0 && (await markFiles(path, files, (found.head?.length ?? 40) / 2))),
      ...Object.fromEntries(Array.from(repositories, ([name, work]) => [name, markOf(work)])),
    },
    ...(lost.length > 0 && { ignoredFiles: lost }),
    ...(largeRemains && { largeRemains }),
  }
}

/** Finds the repositories that are new in a worktree. Git names their folder alone, whatever happens in it. */
const readNewRepositories = (lib: GitLibrary, root: string, { changed }: CheckoutFiles): Promise<[string, string][]> =>
  Promise.all(
    [...changed.keys()]
      .filter((name) => name.endsWith('/'))
      .map(readableName)
      .map(async (name) => [name, await readOwnWork(lib, join(root, name)).catch(() => 'unreadable')]),
  )

/**
 * A worktree's submodules are clones of its own and go with it, and so does a repository that was committed without being
 * one. Their unpushed commits show in no status once the worktree has committed them, and their changes none where they are
 * configured as ignored.
 */
async function readSubmodulesAtRisk(
  lib: GitLibrary,
  repo: RepositoryHandle,
  { path, hasSubmodules }: GuardedPlace,
  marks: { submodules: boolean },
): Promise<Map<string, string>> {
  const left = hasSubmodules ? await readUnpushedClones(lib, repo, path) : []
  return new Map([...(marks.submodules ? await readRepositoriesAtRisk(lib, path) : []), ...left])
}

/** Finds the repositories within a worktree, each with the work that only it holds. */
async function readRepositoriesAtRisk(lib: GitLibrary, root: string, within = ''): Promise<[string, string][]> {
  const atRisk: [string, string][] = []
  for (const path of await listSubmodulePaths(lib, join(root, within))) {
    const place = `${within}${readableName(path)}`
    if (!(await exists(join(root, place, '.git')))) continue
    const work = await readOwnWork(lib, join(root, place))
    if (work) atRisk.push([place, work])
    atRisk.push(...(await readRepositoriesAtRisk(lib, root, `${place}/`)))
  }
  return atRisk
}

async function readUnpushedClones(lib: GitLibrary, repo: RepositoryHandle, path: string): Promise<[string, string][]> {
  const entry = await findAdminEntry(await lib.provider.findCommonGitDir(repo.path), path)
  const unpushed: [string, string][] = []
  for (const name of entry ? await listClones(entry) : []) {
    const clone = join(entry!, name)
    const commit = await findUnpushed(lib, repo.path, clone)
    if (commit) unpushed.push([clone, commit])
  }
  return unpushed
}

async function readBranchWork(
  lib: GitLibrary,
  repo: RepositoryHandle,
  checkout: RepositoryHandle | undefined,
  name: string,
  head: string,
  facts: RepositoryFacts,
): Promise<UnpushedWork> {
  const branch = facts.findBranch(name)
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

  const own = facts.isHeldBeside(head, name) ? 0 : await countOnlyAt(lib, repo, head, name)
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
