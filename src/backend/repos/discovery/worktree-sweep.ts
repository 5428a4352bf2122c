import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { once } from '#common/collections/once.ts'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { goOnWithout, readingOf } from '#backend/git/providers/failed-reads.ts'
import type { Worktree } from '#backend/storage/tables/worktrees.ts'
import { isOtherWorktree, readGitDirId, readWorktreeGitDirId } from '../identity/git-dir-ids.ts'
import { listBreadcrumbNames } from '../session-hooks/breadcrumbs.ts'
import { findAtPath } from '../worktrees/worktree-entry.ts'
import { readWorktreeAdminSnapshot } from './admin-snapshot.ts'
import type { DiscoveryParts } from './discovery-parts.ts'
import type { Sweep } from './sweep-coalescer.ts'
import { bindDiscoveredWorktree } from './task-binding.ts'

const concurrentRepos = 4

/** Git goes on listing a locked worktree whose folder is gone. */
export const isOnDisk = ({ path, bare }: WorktreeEntry): boolean => existsSync(bare ? path : join(path, '.git'))

/** Reads the id of each worktree's git folder, by the worktree's id. */
async function readGitDirIds(worktrees: readonly WorktreeEntry[]): Promise<Map<string, string>> {
  const found = worktrees.map(async ({ id, path }) => [id, await readWorktreeGitDirId(path)] as const)
  return new Map((await Promise.all(found)).flatMap(([id, gitDirId]) => (gitDirId ? [[id, gitDirId] as const] : [])))
}

/** Makes what brings the rows of worktrees in line with git, in trusted repositories. */
export function createWorktreeSweep(parts: DiscoveryParts): Sweep {
  const { db, lib, git, events, logger, aborted, breadcrumbDir, identities } = parts
  /** The last listing of each repository, by its id. */
  const lastListings = new Map<string, { fingerprint: string; worktrees: WorktreeEntry[] }>()

  async function list({ id, path }: RepoRecord, unthrottled: boolean): Promise<WorktreeEntry[]> {
    const readFingerprint = async () => (await readWorktreeAdminSnapshot(path, logger))?.fingerprint
    const fingerprint = await readFingerprint()
    const last = lastListings.get(id)
    if (last && !unthrottled && last.fingerprint === fingerprint) return last.worktrees
    const worktrees = await git.worktreeDiscover(path, id, { fresh: true })
    // What changes meanwhile may be missing from it.
    if (fingerprint && fingerprint === (await readFingerprint())) {
      lastListings.set(id, { fingerprint, worktrees })
    }
    return worktrees
  }

  /** A rebase detaches the head until it ends. Whoever looks for the worktree's branch meanwhile means the rebased one. */
  async function withRebasedBranch(entry: WorktreeEntry): Promise<WorktreeEntry> {
    if (entry.branch !== null || entry.bare || !isOnDisk(entry)) return entry
    const { branches } = lib.forRepo(entry.path)
    const head = await branches.getCurrentHead().catch(goOnWithout('the branch that is being rebased'))
    return { ...entry, branch: head?.branch ?? null }
  }

  const notifyTasks = (worktreeId: string) =>
    db.boundTaskIds(worktreeId).forEach((taskId) => events.emit('task-resources-changed', { taskId }))

  /** Answers whether pages must hear of it. The listing is older than the rows, so deletions and the disk go first. */
  function record(repoId: string, present: readonly WorktreeEntry[], gitDirIds: ReadonlyMap<string, string>): boolean {
    // Among them are those of all tasks that ever were.
    const rows = once(() => db.listWorktrees(repoId))
    const changes = present.flatMap((entry) => {
      const { id, path, branch, isMainWorktree: isMain } = entry
      const row = db.getWorktree(id)
      const head = entry.head || null
      const gitDirId = gitDirIds.get(id)
      const isKnown = row && (gitDirId === undefined || row.gitDirId === gitDirId)
      if (isKnown && !row.goneAt && row.branch === branch && row.head === head) return []
      const moved = row && !row.goneAt ? undefined : identities.findFormerWorktree(rows(), entry, gitDirId)
      const { base = null, createdBy = null, sessionId = null } = moved ?? {}
      const isAnother = row?.gitDirId && gitDirId && isOtherWorktree(row.gitDirId, gitDirId)
      const move = moved && { former: { id: moved.id, path: moved.path! }, now: { id, path } }
      // A worktree that is known at its new place is no longer taken for a moved one.
      const announceMove = db.transaction(() => {
        if (isAnother) db.forgetWorktreeOrigin(id, branch)
        db.upsertWorktree({ id, repoId, path, branch, head, isMain, base, createdBy, sessionId, gitDirId })
        return move && identities.moveWorktree(move)
      })
      announceMove?.()
      // A task shows which branch is checked out, but no commit.
      if (row && (row.goneAt || row.branch !== branch || isAnother)) notifyTasks(id)
      return [row !== undefined || !isMain]
    })
    return changes.includes(true)
  }

  /**
   * Keeps by what the repository is known again once it was moved. That of a linked worktree stays when the worktree
   * goes.
   */
  async function recordGitDir({ id, path }: RepoRecord): Promise<void> {
    const gitDir = await resolveGitDirUris(path).catch(() => undefined)
    const gitDirId = gitDir && !gitDir.commonUri && (await readGitDirId(gitDir.uri))
    if (gitDirId && !aborted.aborted) db.recordRepoGitDirId(id, gitDirId)
  }

  async function sweepRepo(repo: RepoRecord, unthrottled: boolean): Promise<void> {
    if (aborted.aborted) return
    await recordGitDir(repo)
    const listing = await readingOf(list(repo, unthrottled))
    // After the listing: whoever hears of a new name finds what is known of the branch under it.
    await identities
      .followRenamedBranches(repo)
      .catch((err: unknown) => logger.warn('renamed branches could not be followed', { repoId: repo.id, err }))
    if (aborted.aborted) return
    const before = db.listLiveWorktrees(repo.id).filter((row) => row.path) as (Worktree & { path: string })[]
    const worktrees = listing.is === 'known' ? listing.value : []
    const gitDirIds = await readGitDirIds(worktrees)
    const named = await Promise.all(worktrees.map(withRebasedBranch))
    const stillListed = await Promise.all(before.map(({ path }) => findAtPath(worktrees, path)))
    if (aborted.aborted || !db.getRepos().some(({ id }) => id === repo.id)) return

    const deleting = new Set(db.listPendingWorktreeDeletions().map(({ worktreeId }) => worktreeId))
    const present = named.filter((entry) => !deleting.has(entry.id) && isOnDisk(entry))
    // When git can't list them, only the disk tells which are gone.
    const isThere = (path: string, listed: WorktreeEntry | undefined) =>
      listing.is === 'unknown' ? existsSync(path) : listed !== undefined && isOnDisk(listed)
    const vanished = before.filter(({ id, path }, at) => !deleting.has(id) && !isThere(path, stillListed[at]))
    const changed = record(repo.id, present, gitDirIds)
    for (const { path } of vanished) events.emit('worktree-gone', { worktreePath: path })
    if (changed) events.emit('worktrees-changed', { repoPath: repo.path, worktrees })

    if (!(await listBreadcrumbNames(breadcrumbDir))?.length) return
    for (const { id: worktreeId, path: worktreePath, branch, head, isMainWorktree } of present) {
      if (aborted.aborted) return
      const resolved = { worktreeId, worktreePath, branch, head: head || null, isMainWorktree, base: null }
      const taskId = await bindDiscoveredWorktree(parts, repo, resolved)
      if (taskId) events.emit('task-resources-changed', { taskId })
    }
  }

  return async (repoIds, unthrottled) => {
    if (aborted.aborted) return
    const trusted = db.getRepos().filter((repo) => repo.trusted)
    for (const id of lastListings.keys()) if (!trusted.some((repo) => repo.id === id)) lastListings.delete(id)
    await mapSettledWithConcurrency(
      trusted.filter(({ id }) => repoIds?.has(id) ?? true),
      concurrentRepos,
      (repo) =>
        sweepRepo(repo, unthrottled.has(repo.id)).catch((err: unknown) =>
          logger.debug('worktree discovery failed', { repoId: repo.id, err }),
        ),
    )
  }
}
