import { randomUUID } from 'node:crypto'
import { lstat, rename, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { runGit } from '#backend/repos/facade/run-git.ts'
import type { BranchFacts } from '#backend/repos/identity/branch-facts.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import type { GitServiceParts } from '#backend/repos/service/parts.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { readableName } from '#backend/repos/checkout/place.ts'
import type { GuardedPlace } from '../deletion-guard.ts'
import { describeRemovalFailure, exists } from '../worktree-folder.ts'
import { bringBack } from './bring-back.ts'
import {
  changeRecord,
  filesOf,
  gitEntryOf,
  isDiskFull,
  keepingFolder,
  keepingFolderInGit,
  keptCommitsRef,
  listKept,
  prepareRoot,
  removeRemains,
  writeRecord,
  type KeptWorktree,
  type RemovedRecord,
} from './record.ts'
import { removeSlowly, sortOut } from './sorting.ts'
import { giveCommitsABranch } from './stray-commits.ts'
import { bringClonesBack, isUntouched, joinClones, listClones, type SeenSubmodules } from './submodules.ts'
import { readTrackedFiles, type TrackedFiles } from './tracked-files.ts'

export const keptForDays = 30
const keptForMs = keptForDays * 24 * 60 * 60_000
const sweepEveryMs = 24 * 60 * 60_000
const foundAgainMs = sweepEveryMs / 2
/** In the background, the disk is left to others most of the time. */
const [workMs, restMs] = [10, 30]
/** Whoever removes many worktrees has the disk to themselves. */
const quietMs = 300

export interface RemovalFacts {
  /** Somebody has agreed to lose what lies there. */
  isForced: boolean
  /** With its branch, or because they are on none. */
  losesCommits: boolean
  /** The tasks that worked in the worktree. */
  taskIds: string[]
}

/**
 * The one way in which a worktree leaves the disk. Its folder goes aside by one rename; what can surely be had again is
 * deleted in the background, and what lay only there stays for 30 days, readable for its owner alone.
 */
export interface RemovedWorktrees {
  /** Whether a worktree can be moved aside. Otherwise what git ignores would be lost with it. */
  canKeep: (repo: RepositoryHandle, path: string) => Promise<boolean>
  /** Nothing where the folder can't be moved aside; then nothing has changed. Git still has its entry of the worktree. */
  moveAside: (
    repo: RepositoryHandle,
    place: GuardedPlace,
    facts: RemovalFacts,
    submodules: SeenSubmodules | undefined,
  ) => Promise<KeptWorktree | undefined>
  /** Where git's entry of the worktree goes. */
  gitEntryOf: (kept: KeptWorktree) => string
  /** Undoes `moveAside` where git's entry can't follow, such as to a full disk. */
  moveBack: (kept: KeptWorktree) => Promise<void>
  /** Begins to free the space. */
  tidyUp: (kept: KeptWorktree) => void
  /** Never over what is there by now: that stays, and so does what was kept. Never fails, but answers whether it got to the end. */
  putBack: (repo: RepositoryHandle, place: { repoId: string; path: string; branch: string }) => Promise<boolean>
  /** What was kept follows its branch to another name. */
  branchFacts: BranchFacts
  /** Finishes a removal that a crash has cut off, before somebody else takes git's entry of the worktree for a stale one. */
  finishAt: (repo: RepositoryHandle, path: string) => Promise<void>
  /** Finishes what a crash has cut off, and lets go of what is older than 30 days. Never fails. */
  sweep: () => Promise<void>
}

class Interrupted extends Error {}

export function createRemovedWorktrees({
  lib,
  db,
  dataDir,
  logger,
  onRelease,
}: Pick<GitServiceParts, 'lib' | 'db' | 'logger' | 'onRelease'> & { dataDir: string }): RemovedWorktrees {
  const ownRoot = join(dataDir, keepingFolder)
  const ended = new AbortController()
  /** One job at a time for each removed worktree. Whoever needs it interrupts the tidying. */
  const jobs = createKeyedQueue()
  const wanted = new Set<string>()
  /** The folders of this back end's own removals, which look after themselves. */
  const ours = new Set<string>()
  /** The folders of cut-off removals that are finished. What git has at the path from then on is a new worktree's. */
  const released = new Set<string>()
  const tidying = createKeyedQueue()

  const findRootInGit = async (repoPath: string) =>
    join(await lib.provider.findCommonGitDir(repoPath), keepingFolderInGit)
  async function* listRoots(repo: Pick<RepositoryHandle, 'path'>): AsyncGenerator<string> {
    yield ownRoot
    yield findRootInGit(repo.path)
  }
  /** The data folder may have had another path, such as that of a home folder that was renamed. */
  const listOwn = async (root: string) =>
    (await listKept(root)).filter((kept) => root === ownRoot || kept.dataDir === dataDir)

  const findRepo = (repoId: string) => db.getRepos().find(({ id }) => id === repoId)
  /** Where its repository is by now. */
  const repoPathOf = ({ repoId, repoPath }: KeptWorktree): string => findRepo(repoId)?.path ?? repoPath

  /** One that left the catalogue and came back has another id. */
  async function isOfRepository({ repoId, repoPath, head }: KeptWorktree, repo: RepositoryHandle, id: string) {
    if (repoId === id || findRepo(repoId)) return repoId === id
    const isAtItsPath = repoPath === lib.provider.cache.getCommonPath(repo.path)
    return isAtItsPath && head !== null && Boolean(await repo.refs.validateReference(head, { force: true }))
  }

  const diskOf = async (path: string): Promise<number> =>
    (await unlessMissing(lstat(path)))?.dev ?? diskOf(dirname(path))

  async function readTracked(kept: KeptWorktree): Promise<TrackedFiles | undefined> {
    const { head } = kept
    if (!head) return undefined
    const options = {
      env: { GIT_INDEX_FILE: join(gitEntryOf(kept), 'index') },
      encoding: 'latin1',
      priority: 'background',
    } as const
    const args = ['diff-index', '--cached', '--raw', '--no-abbrev', '--no-renames', '-z', head, '--']
    const words = splitNul((await runGit(lib, repoPathOf(kept), args, options)).stdout)
    // Also what was staged after git had said that nothing is.
    const staged = new Map<string, string | null>()
    for (let at = 0; at + 1 < words.length; at += 2) {
      const blob = words[at]!.split(' ')[2]!
      staged.set(words[at + 1]!, /^0+$/.test(blob) ? null : blob)
    }
    return readTrackedFiles(gitEntryOf(kept), head.length / 2, staged)
  }

  /** Fails where the repository can't be asked; then all of it stays for its time. */
  async function sort(kept: KeptWorktree, pace: () => Promise<void>): Promise<TrackedFiles | undefined> {
    const tracked = await readTracked(kept)
    if (!tracked) return undefined
    const { lookedAt = 0, elsewhere = [] } = kept.submodules ?? {}
    const isElsewhere = async (path: string, folder: Buffer) =>
      elsewhere.some((submodule) => submodule.path === path) && isUntouched(folder, lookedAt, pace)
    const discarded = join(kept.folder, 'discarded')
    await sortOut(filesOf(kept), { tracked, isElsewhere, discarded, pace })
    for (const { path, clone } of elsewhere) {
      const gitDir = join(gitEntryOf(kept), clone)
      const isLeft = path !== null && (await exists(join(filesOf(kept), readableName(path), '.git')))
      if (isLeft || !(await exists(gitDir)) || !(await isUntouched(Buffer.from(gitDir), lookedAt, pace))) continue
      // Half of one must never pass for a clone.
      await rename(gitDir, join(discarded, randomUUID()))
    }
    return tracked
  }

  async function dropCommits(kept: KeptWorktree): Promise<void> {
    const repoPath = repoPathOf(kept)
    if (!kept.keepsCommits || !(await exists(repoPath)) || !lib.isPathTrusted(repoPath)) return
    const { refs } = lib.forRepo(repoPath)
    if (await refs.validateReference(keptCommitsRef(kept), { force: true }))
      await refs.deleteReference(keptCommitsRef(kept))
  }

  async function forgetIfEmpty(kept: KeptWorktree): Promise<void> {
    if (kept.keepsCommits) return
    if ((await listClones(gitEntryOf(kept))).length > 0) return
    await rmdir(filesOf(kept)).catch(() => {})
    if (!(await exists(filesOf(kept)))) await rm(kept.folder, { recursive: true, force: true })
  }

  async function tidy(kept: KeptWorktree): Promise<void> {
    let since = performance.now()
    const pace = async () => {
      if (ended.signal.aborted || wanted.has(kept.folder)) throw new Interrupted()
      if (performance.now() - since < workMs) return
      await sleep(restMs, { signal: ended.signal })
      since = performance.now()
    }
    try {
      await sort(kept, pace)
      await removeSlowly(Buffer.from(join(kept.folder, 'discarded')), pace)
      await forgetIfEmpty(kept)
      // For the next one that is removed because the disk is full.
      await prepareRoot(dirname(kept.folder))
    } catch (err) {
      if (!(err instanceof Interrupted)) logger.warn('a removed worktree is kept whole for now', { kept, err })
    }
  }

  let lastRemovedAt = -Infinity
  async function untilQuiet(): Promise<void> {
    while (!ended.signal.aborted) {
      const waitMs = lastRemovedAt + quietMs - performance.now()
      if (waitMs <= 0) return
      await sleep(waitMs, { signal: ended.signal })
    }
  }

  const tidyUp = (kept: KeptWorktree): void =>
    void tidying.run('', async () => {
      await untilQuiet()
      await jobs.run(kept.folder, () => (ended.signal.aborted ? Promise.resolve() : tidy(kept)))
    })

  /** On a full disk, the worktrees that went before have to make room. */
  async function withRoom<Result>(write: () => Promise<Result>, isFull: (err: unknown) => boolean): Promise<Result> {
    return write().catch(async (err: unknown) => {
      if (!isFull(err)) throw err
      lastRemovedAt = -Infinity
      await tidying.run('', async () => {})
      return write()
    })
  }

  async function findUnchanged(checkout: string, blobs: ReadonlyMap<string, string>): Promise<ReadonlySet<string>> {
    const read = async (...args: string[]) =>
      splitNul((await runGit(lib, checkout, [...args, '-z'], { encoding: 'latin1' })).stdout)
    const [listed, changed] = await Promise.all([
      read('ls-files', '--stage'),
      read('diff', '--name-only', '--no-renames'),
    ])
    const unchanged = new Set<string>()
    for (const line of listed) {
      const [, blob, path] = /^\d+ (\w+) 0\t(.*)$/s.exec(line) ?? []
      if (path !== undefined && blobs.get(path) === blob) unchanged.add(path)
    }
    return unchanged.difference(new Set(changed))
  }

  async function putCommitsBack(kept: KeptWorktree, repo: RepositoryHandle, branch: string): Promise<KeptWorktree> {
    if (!kept.keepsCommits || !kept.head) return kept
    if (await repo.refs.validateReference(keptCommitsRef(kept), { force: true })) {
      await giveCommitsABranch({ lib, logger }, repo, kept.head, branch)
      await dropCommits(kept)
    }
    await changeRecord(kept, { keepsCommits: false })
    return { ...kept, keepsCommits: false }
  }

  async function putBackOne(kept: KeptWorktree, path: string): Promise<void> {
    const tracked = await sort(kept, async () => {})
    const keptIn = filesOf(kept)
    const clonesInTheWay = await bringClonesBack(gitEntryOf(kept), path)
    if (!tracked) return logger.warn('files of a removed worktree stay where they are kept', { path, keptIn })
    const { files, inTheWay } = await bringBack(keptIn, path, {
      tracked,
      findUnchanged: (blobs) => findUnchanged(path, blobs),
    })
    await joinClones(lib, path)
    inTheWay.push(...clonesInTheWay)
    if (files.length > 0) logger.info('files of a removed worktree are back', { path, files })
    if (inTheWay.length > 0)
      logger.warn('files of a removed worktree stay where they are kept, as others are there now', {
        path,
        inTheWay,
        keptIn,
      })
    tidyUp(kept)
  }

  /** A crash after the folder was moved leaves git's entry of it. */
  async function finishRemoval(kept: KeptWorktree): Promise<void> {
    if (!(await exists(filesOf(kept)))) return rm(kept.folder, { recursive: true, force: true })
    const repoPath = repoPathOf(kept)
    const isReleased = released.has(kept.folder) || (await exists(gitEntryOf(kept)))
    if (!isReleased && (await exists(repoPath)) && lib.isPathTrusted(repoPath)) {
      await lib.provider.worktrees.releaseWorktree(repoPath, kept.worktreePath, { moveTo: gitEntryOf(kept) })
      released.add(kept.folder)
    }
    tidyUp(kept)
  }

  async function listOfRepository(repo: { id: string; path: string }): Promise<KeptWorktree[]> {
    const all = await Array.fromAsync(listRoots(repo), listOwn)
    return all.flat().filter(({ repoId }) => repoId === repo.id)
  }

  /** Interrupts its tidying. */
  const takeOver = (kept: KeptWorktree, job: () => Promise<void>): Promise<void> => {
    wanted.add(kept.folder)
    return jobs.run(kept.folder, job).finally(() => wanted.delete(kept.folder))
  }

  /** Worktrees that are not on the disk of the data folder are kept in their repository, also once that disk is full. */
  async function prepareOtherDisk(root: string): Promise<void> {
    const hasWorktrees = await exists(join(dirname(root), 'worktrees'))
    if (hasWorktrees && (await diskOf(root)) !== (await diskOf(ownRoot))) await prepareRoot(root)
  }

  /**
   * The clock may be wrong, now or when the worktree went, and what is let go of is gone. So a later look has to find the same,
   * and the time of a removal that is still to come becomes that of now.
   */
  async function isOverForSure(kept: KeptWorktree): Promise<boolean> {
    const now = Date.now()
    const ageMs = now - Date.parse(kept.removedAt)
    if (ageMs < 0) await changeRecord(kept, { removedAt: new Date(now).toISOString() })
    if (ageMs < keptForMs) return false
    const foundMs = now - Date.parse(kept.foundOverAt ?? '')
    if (foundMs >= foundAgainMs) return true
    if (!(foundMs >= 0)) await changeRecord(kept, { foundOverAt: new Date(now).toISOString() })
    return false
  }

  const sweep = () =>
    lookAfterAll().catch((err: unknown) => logger.warn('removed worktrees could not be looked after', { err }))

  async function lookAfterAll(): Promise<void> {
    await prepareRoot(ownRoot)
    const roots = new Set([ownRoot])
    const repos = db.getRepos()
    // What a repository keeps goes in time also after that has left the catalogue, or lost its trust.
    for (const path of [...repos.map((repo) => repo.path), ...db.listRemovedLocations()]) {
      const root = await findRootInGit(path).catch(() => undefined)
      if (!root) continue
      roots.add(root)
      if (!repos.some((repo) => repo.path === path && repo.trusted)) continue
      await prepareOtherDisk(root).catch((err: unknown) =>
        logger.debug('nothing is set aside for a full disk', { root, err }),
      )
    }
    for (const root of roots) {
      await removeRemains(root).catch((err: unknown) => logger.warn('remains could not be removed', { root, err }))
      for (const kept of await listOwn(root)) {
        if (ended.signal.aborted) return
        const isOver = await isOverForSure(kept)
        if (!isOver && ours.has(kept.folder)) continue
        await jobs
          .run(kept.folder, async () => {
            if (!isOver) return finishRemoval(kept)
            await dropCommits(kept)
            // After a crash, the record says that the rest is to go, too.
            for (const part of [filesOf(kept), gitEntryOf(kept), kept.folder])
              await removeSlowly(Buffer.from(part), async () => {})
          })
          .catch((err: unknown) => logger.warn('a removed worktree could not be looked after', { kept, err }))
      }
    }
  }

  const daily = setInterval(() => void sweep(), sweepEveryMs)
  daily.unref()
  onRelease(() => {
    clearInterval(daily)
    ended.abort()
  })

  return {
    async canKeep(repo, path) {
      const disk = await diskOf(path)
      for await (const root of listRoots(repo)) if ((await diskOf(root)) === disk) return true
      return false
    },

    async moveAside(repo, { repoId, path, worktree }, { losesCommits, taskIds }, submodules) {
      for await (const root of listRoots(repo)) {
        const record: RemovedRecord = {
          dataDir,
          repoId,
          repoPath: lib.provider.cache.getCommonPath(repo.path),
          worktreePath: path,
          branch: worktree?.branchName ?? null,
          head: worktree?.sha ?? null,
          taskIds,
          removedAt: new Date().toISOString(),
          submodules,
          ...(losesCommits && worktree?.sha && { keepsCommits: true }),
        }
        const kept = await withRoom(() => writeRecord(root, record), isDiskFull)
        ours.add(kept.folder)
        try {
          // Somebody has agreed to lose them.
          if (kept.keepsCommits)
            await withRoom(
              () => repo.refs.updateReference(keptCommitsRef(kept), worktree!.sha!),
              () => true,
            ).catch((err: unknown) => logger.warn('commits of a removed worktree are not kept', { kept, err }))
          await renameWhenFree(path, filesOf(kept))
          lastRemovedAt = performance.now()
          return kept
        } catch (err) {
          await dropCommits(kept).catch((failure: unknown) =>
            logger.warn('the commits of a worktree that stays are kept twice', { path, err: failure }),
          )
          await rm(kept.folder, { recursive: true, force: true })
          if (codeOf(err) !== 'EXDEV') throw describeRemovalFailure(path, err, { isTracked: true })
        }
      }
      return undefined
    },

    gitEntryOf,
    tidyUp,

    async moveBack(kept) {
      if ((await exists(gitEntryOf(kept))) || (await exists(kept.worktreePath))) return tidyUp(kept)
      await rename(filesOf(kept), kept.worktreePath)
      await dropCommits(kept)
      await rm(kept.folder, { recursive: true, force: true })
    },

    async putBack(repo, { repoId, path, branch }) {
      try {
        for await (const root of listRoots(repo)) {
          for (const kept of await listOwn(root)) {
            const isItsOwn = kept.branch === null ? kept.worktreePath === path : kept.branch === branch
            if (!isItsOwn || !(await isOfRepository(kept, repo, repoId))) continue
            await takeOver(kept, async () => putBackOne(await putCommitsBack(kept, repo, branch), path))
          }
        }
        return true
      } catch (err) {
        logger.warn('putting back the files of a removed worktree failed', { path, err })
        return false
      }
    },

    async finishAt(repo, path) {
      for await (const root of listRoots(repo)) {
        for (const kept of await listOwn(root)) {
          if (locationKey(kept.worktreePath) !== locationKey(path)) continue
          if (!(await exists(gitEntryOf(kept)))) await jobs.run(kept.folder, () => finishRemoval(kept))
        }
      }
    },

    branchFacts: {
      listBranches: async (repo) => (await listOfRepository(repo)).flatMap(({ branch }) => branch ?? []),
      async renameBranch(repo, from, to) {
        for (const kept of await listOfRepository(repo)) {
          if (kept.branch !== from) continue
          await takeOver(kept, () => changeRecord(kept, { branch: to }))
          tidyUp(kept)
        }
      },
    },

    sweep,
  }
}
