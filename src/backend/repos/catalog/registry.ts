import { realpath } from 'node:fs/promises'
import { basename, isAbsolute } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { taskIdOfLockReason } from '#common/git/worktree-lock-reason.ts'
import { findBranchInWayOfPrefix } from '#common/repositories/branch-prefix.ts'
import {
  maybeMovedCode,
  type BranchPrefixMatch,
  type MaybeMovedRepo,
  type RepoImport,
  type RepoPatch,
  type RepoRecord,
  type RepositoriesScan,
  type RepoToAdd,
} from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { Worktree } from '#backend/storage/tables/worktrees.ts'
import { findAtPath } from '../worktrees/worktree-entry.ts'
import type { CatalogParts } from './catalog-parts.ts'
import { findCheckout, readCheckout } from './checkout-files.ts'
import { createRepoSettingsUpdater } from './repo-settings.ts'

export function requireRepo(db: CatalogParts['db'], repoId: string): RepoRecord {
  const repo = db.getRepos().find(({ id }) => id === repoId)
  if (!repo) throw new CodedError('repo_not_found', `Repo not found: ${repoId}`, { kind: 'not-found' })
  return repo
}

export function requireAbsolute(path: string): void {
  if (!isAbsolute(path)) throw invalidRequest(`The path must be absolute: ${path}`)
}

/** A person has to say, and asks again with `movedFrom`. */
function maybeMoved({ id, path: formerPath, name, customName }: RepoRecord, path: string): CodedError {
  const known = customName ?? name
  const message = `${path} may be the repository ${known}, which is no longer at ${formerPath}, or a copy of it. Add it in the settings, and say which.`
  const data: MaybeMovedRepo = { repoId: id, name: known, formerPath, path }
  return new CodedError(maybeMovedCode, message, { kind: 'conflict', data })
}

/** A worktree and the reason of the lock that it had. */
interface Released {
  path: string
  reason: string
}

const removalId = (repoId: string) => `repository:${repoId}`

/** What is stored of a removal while the agents are ended. */
interface BegunRemoval {
  repoId: string
  trusted: boolean
  released: Released[]
}

/** How repositories enter the catalog, change and leave it. */
export function createRepoRegistry(parts: CatalogParts) {
  const { db, lib, git, events, logger, telemetry, identities } = parts
  const cutOff = db.listCutOffWork<BegunRemoval>('repository-removal').map(({ details }) => details)
  const removals = createKeyedQueue()
  const noteBegunRemoval = (begun: BegunRemoval) =>
    db.noteBegunWork('repository-removal', removalId(begun.repoId), begun)
  const updateSettings = createRepoSettingsUpdater(parts)
  const rowAt = (path: string) => db.getRepos().find((repo) => locationKey(repo.path) === locationKey(path))

  /** Adds the repository that holds the path, or answers the row that it has. */
  async function registerRepo({ movedFrom, ...input }: RepoToAdd, { rootResolved = false } = {}): Promise<RepoRecord> {
    requireAbsolute(input.path)
    const known = rowAt(input.path)
    if (known) return known
    const checkout = await findCheckout(input.path)
    const path = (rootResolved ? undefined : checkout?.repoRoot) ?? input.path
    const recognized = checkout && (await identities.recognizeRepository(checkout.commonGitDir))
    // The second look is after the last wait: two registrations may overlap.
    const present = (await findAtPath(db.getRepos(), path)) ?? rowAt(path)
    if (present) return present

    const name = (locationKey(path) === locationKey(input.path) && input.name) || basename(path)
    if (recognized?.is === 'unclear' && movedFrom === undefined) throw maybeMoved(recognized.repo, path)
    if (recognized?.is === 'same' || (recognized?.is === 'unclear' && recognized.repo.id === movedFrom)) {
      const { id } = recognized.repo
      if (await identities.moveRepository(id, { path, name, commonGitDir: checkout!.commonGitDir }))
        return requireRepo(db, id)
    }
    const { id } = db.transaction(() => {
      const added = db.addRepo({ ...input, path, name })
      db.recordRepoUse(added.id, added.lastActivityAt)
      return added
    })
    telemetry?.track('repoAdded', { repoId: id })
    return requireRepo(db, id)
  }

  /** What the catalog has, and what the person once removed from it. */
  const listSkipped = () =>
    new Set([...db.getRepos().map(({ path }) => locationKey(path)), ...db.listRemovedLocations()])

  /** Nobody is there to ask, so one that may have been moved waits until a person adds it. */
  async function recognizeAmong(paths: readonly string[]) {
    const skipped = listSkipped()
    const found = { movedIds: [] as string[], unclear: new Set<string>() }
    const unknown: { path: string; commonGitDir: string }[] = []
    for (const path of paths) {
      const checkout = skipped.has(locationKey(path)) ? undefined : await readCheckout(path)
      if (!checkout) continue
      const { commonGitDir } = checkout
      const recognized = await identities.recognizeRepository(commonGitDir)
      if (recognized.is === 'unclear') unknown.push({ path, commonGitDir })
      if (recognized.is !== 'same' || rowAt(path)) continue
      if (await identities.moveRepository(recognized.repo.id, { path, commonGitDir }))
        found.movedIds.push(recognized.repo.id)
    }
    // What was taken for a copy is one for sure once the repository itself is found.
    for (const { path, commonGitDir } of unknown)
      if ((await identities.recognizeRepository(commonGitDir)).is === 'unclear') found.unclear.add(path)
    if (found.unclear.size > 0)
      logger.info('left out repositories that may be copies of missing ones', { paths: [...found.unclear] })
    return found
  }

  function importDiscoveredRepos(paths: readonly string[], { trusted }: { trusted: boolean }): RepoImport {
    const skipped = listSkipped()
    const addedRepoIds = db.transaction(() =>
      paths.flatMap((path) => {
        if (skipped.has(locationKey(path))) return []
        skipped.add(locationKey(path))
        return db.addRepo({ path, name: basename(path), trusted }).id
      }),
    )
    for (const repoId of addedRepoIds) telemetry?.track('repoAdded', { repoId })
    const added = addedRepoIds.length
    if (added > 0) logger.child('discover-repos').info('imported discovered repos', { added })
    return { added, addedRepoIds }
  }

  /** With the bindings, nobody is left to take the locks away, and git would keep the worktrees for good. */
  async function releaseTaskLocks(repoPath: string, worktrees: readonly Worktree[]): Promise<Released[]> {
    const released: Released[] = []
    for (const { path, reclaimedAt } of worktrees) {
      if (!path || reclaimedAt) continue
      try {
        const reason = await git.getWorktreeLockReason(repoPath, path)
        const holder = taskIdOfLockReason(reason)
        if (reason === undefined || !holder || db.getTaskName(holder) === undefined) continue
        await git.worktreeUnlock(repoPath, path)
        released.push({ path, reason })
      } catch (err) {
        logger.warn('failed to unlock a worktree of a removed repository', { worktreePath: path, err })
      }
    }
    return released
  }

  /**
   * Ending agents takes seconds. Nobody may start one there meanwhile, or begin a task: without trust, every road to that is
   * closed.
   */
  async function endWorkIn({ id, path }: RepoRecord, begun: BegunRemoval): Promise<void> {
    noteBegunRemoval(begun)
    const released = [...begun.released, ...(await releaseTaskLocks(path, db.listWorktrees(id)))]
    db.transaction(() => {
      noteBegunRemoval({ ...begun, released })
      db.updateRepo(id, { trusted: false })
    })
    try {
      await parts.removeSessionsOfRepo(id)
      // Those that were on their way when the first were ended.
      await parts.removeSessionsOfRepo(id)
    } catch (err) {
      // The next start goes on with it.
      if (parts.aborted.aborted) throw err
      db.transaction(() => {
        db.updateRepo(id, { trusted: begun.trusted })
        db.endBegunWork(removalId(id))
      })
      for (const lock of released)
        await git
          .worktreeLock(path, lock.path, lock.reason)
          .catch((failure: unknown) =>
            logger.warn('a worktree of a repository that stays was not locked again', { ...lock, err: failure }),
          )
      throw err
    }
  }

  /**
   * Takes a repository out of the catalog, with its agents, their conversations and the tasks' bindings. No file on the
   * disk changes. It stays as long as one of its agents can't be ended.
   */
  async function endRepo(repo: RepoRecord, cutOffRemoval?: BegunRemoval): Promise<void> {
    const { id, name, path, trusted } = repo
    await endWorkIn(repo, cutOffRemoval ?? { repoId: id, trusted, released: [] })
    const worktrees = db.listWorktrees(id)
    const taskIds = new Set(worktrees.flatMap((worktree) => db.boundTaskIds(worktree.id)))
    parts.insights.deletedNames.remember([{ kind: 'repo', id, name: repoDisplayNames(db.getRepos()).get(id) ?? name }])
    db.transaction(() => {
      db.removeRepo(id)
      db.endBegunWork(removalId(id))
    })
    for (const place of [path, ...worktrees.map((worktree) => worktree.path)]) if (place) lib.close(place)
    for (const taskId of taskIds) events.emit('task-resources-changed', { taskId })
    await parts.closeTerminalsForRepo(id)
  }

  /** One after another: the second would take the repository for one that was never trusted. */
  const removeRepo = (repoId: string, cutOffRemoval?: BegunRemoval): Promise<void> =>
    removals.run(repoId, async () => {
      const repo = db.getRepos().find(({ id }) => id === repoId)
      if (repo) await endRepo(repo, cutOffRemoval)
      else db.endBegunWork(removalId(repoId))
    })

  const isUsed = ({ id }: RepoRecord) => {
    const places = db
      .listOpenTaskSummaries()
      .flatMap(({ worktreeEntries, plannedPlaces = [] }) => [...worktreeEntries, ...plannedPlaces])
    return parts.isInUse(id) || places.some(({ repoId }) => repoId === id)
  }

  return {
    registerRepo,
    importDiscoveredRepos,

    async importReposUnderDefaultRoot(): Promise<RepositoriesScan> {
      const { repos: paths, ...scan } = await git.discoverReposUnderDefaultRoot()
      // The root may be reached through a link, and so may a row, whose home folder has been renamed since.
      const realPathsOf = (places: readonly string[]) =>
        Promise.all(places.map((path) => realpath(path).catch(() => path)))
      const known = new Set(await realPathsOf(db.getRepos().map(({ path }) => path)))
      const unknown = (await realPathsOf(paths)).filter((path) => !known.has(path))
      const { movedIds, unclear } = await recognizeAmong(unknown)
      const { addedRepoIds } = importDiscoveredRepos(
        unknown.filter((path) => !unclear.has(path)),
        { trusted: false },
      )
      return { added: movedIds.length + addedRepoIds.length, addedRepoIds: [...movedIds, ...addedRepoIds], ...scan }
    },

    updateRepo: (id: string, patch: RepoPatch): RepoRecord => updateSettings(id, patch) ?? requireRepo(db, id),

    removeRepo: (repoId: string): Promise<void> => removeRepo(repoId),

    /** Finishes removals that a quit or a crash has cut off, with the repository left untrusted. */
    async resumeRemovals(): Promise<void> {
      for (const begun of cutOff.splice(0)) {
        await removeRepo(begun.repoId, begun).catch((err: unknown) =>
          logger.warn('the removal of a repository could not go on', { ...begun, err }),
        )
      }
    },

    /** Keeps those in which an open task, an agent or a terminal works or is to work: the page's list may be older than that. */
    async removeUnusedRepos(repoIds: readonly string[]): Promise<{ removedRepoIds: string[] }> {
      const removedRepoIds: string[] = []
      for (const repo of db.getRepos().filter(({ id }) => repoIds.includes(id))) {
        if (isUsed(repo)) continue
        await removeRepo(repo.id)
        removedRepoIds.push(repo.id)
      }
      return { removedRepoIds }
    },

    /** Without ids, in the repositories that follow the global prefix. */
    async scanBranchPrefix(prefix: string, repoIds?: readonly string[]): Promise<BranchPrefixMatch[]> {
      if (prefix === '') return []
      const repos = db.getRepos().filter(({ id, branchPrefix }) => repoIds?.includes(id) ?? branchPrefix === null)
      const matches = repos.map(async ({ id: repoId, path }) => {
        const names = await git.listLocalBranchNames(path).catch((err: unknown) => {
          logger.child('branchPrefix').debug('skipped a repo whose branch listing failed', { repoId, err })
          return []
        })
        const branch = findBranchInWayOfPrefix(names, prefix)
        return branch ? [{ repoId, branch }] : []
      })
      return (await Promise.all(matches)).flat()
    },
  }
}

export type RepoRegistry = ReturnType<typeof createRepoRegistry>
