import { basename } from 'node:path'
import type { MovedWorktree, WorktreeEntry } from '#common/git/worktrees.ts'
import { isRecent } from '#common/schedules/recent.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { isGone } from '#backend/foundation/files/is-gone.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey, normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import type { Worktree } from '#backend/storage/tables/worktrees.ts'
import type { GitLibrary } from '../library/git-library.ts'
import { worktreeIdOf } from '../worktrees/worktree-entry.ts'
import type { BranchFacts } from './branch-facts.ts'
import { recognizeRepository, type RecognizedRepository } from './former-repository.ts'
import { isOtherWorktree } from './git-dir-ids.ts'
import { placeAfterMove } from './moved-places.ts'
import { reconnectWorktrees } from './reconnect-worktrees.ts'

/** Until the old folder of a worktree is missed and its new one found. */
const longestMoveMs = 60_000
/** How exact the times in git's log are. */
const logPrecisionMs = 1000

interface IdentityParts {
  db: AppDatabase
  lib: GitLibrary
  events: BackendEventEmitter
  /** Takes the sessions and terminals of a worktree to where it was moved. Never fails. */
  moveWhatRuns: (formerWorktreeId: string, worktree: { id: string; path: string }) => Promise<void>
  /** Whatever keeps something under a branch's name. */
  branchFacts: readonly BranchFacts[]
}

/**
 * Tells whether a repository, a worktree or a branch is still the one that facts were stored for, and moves all of them
 * together when it has another place or name. Nothing else guesses that from a path or a name.
 */
export interface Identities {
  /** Only a repository that is the `same` may be moved without asking a person. */
  recognizeRepository(commonGitDir: string): Promise<RecognizedRepository>
  /**
   * Takes a repository to its new place, with its tasks, conversations and worktrees. What lies there has yet to be
   * trusted. False where another repository of the catalog is.
   */
  moveRepository(repoId: string, to: { path: string; name?: string; commonGitDir: string }): Promise<boolean>
  /** The row of a worktree that is now listed at another place. `gitDirId` is of the new place. */
  findFormerWorktree(rows: readonly Worktree[], now: WorktreeEntry, gitDirId?: string): Worktree | undefined
  /** With its row at the new place, in the caller's transaction. Answers what announces it, for after that. */
  moveWorktree(move: MovedWorktree): () => void
  /** Takes along what is kept of renamed branches, by git's own log of renames, whoever renamed them. */
  followRenamedBranches(repo: { id: string; path: string }): Promise<void>
}

export function createIdentities({ db, lib, events, moveWhatRuns, branchFacts }: IdentityParts): Identities {
  function notifyTasks(worktreeId: string): void {
    for (const taskId of db.boundTaskIds(worktreeId)) events.emit('task-resources-changed', { taskId })
  }

  const identities: Identities = {
    recognizeRepository: (commonGitDir) => recognizeRepository(db, commonGitDir),

    async moveRepository(repoId, { path: given, name = basename(given), commonGitDir }) {
      const path = normalizeLocation(given)
      const repo = db.getRepos().find(({ id }) => id === repoId)
      if (!repo) return false
      const move = { from: repo.path, to: path }
      if (db.getRepos().some((other) => other.id !== repoId && locationKey(other.path) === locationKey(path)))
        return false
      // First: after a kill in between, the repository is still missing, and is found again.
      await reconnectWorktrees(commonGitDir, move)
      const worktrees = db.listWorktrees(repoId)
      const announcements = db.transaction(() => {
        if (!db.relocateRepo(repoId, path, name)) return undefined
        db.updateRepo(repoId, { trusted: false })
        return worktrees.flatMap((row) => {
          const place = row.path && placeAfterMove(row.path, move)
          if (!row.path || !place || row.reclaimedAt || isGone(place)) return []
          const now = { id: worktreeIdOf(repoId, place), path: normalizeLocation(place) }
          if (now.id === row.id) return []
          db.upsertWorktree({ ...row, ...now })
          return identities.moveWorktree({ former: { id: row.id, path: row.path }, now })
        })
      })
      if (!announcements) return false
      for (const place of [repo.path, ...worktrees.map((worktree) => worktree.path)]) if (place) lib.close(place)
      for (const announce of announcements) announce()
      for (const { id } of worktrees) notifyTasks(id)
      return true
    },

    findFormerWorktree(rows, { branch, isMainWorktree }, gitDirId) {
      const isAway = ({ path, reclaimedAt }: Worktree) => path !== null && !reclaimedAt && isGone(path)
      const same = rows.find((row) => row.gitDirId !== null && row.gitDirId === gitDirId && isAway(row))
      if (same) return same
      // Where the file system can't tell: a repository has one main worktree, and a branch is checked out only once, so
      // such a row whose folder has just gone is the same worktree.
      return rows.find(
        (row) =>
          ((isMainWorktree && row.isMain) || (branch !== null && row.branch === branch)) &&
          !(row.gitDirId && gitDirId && isOtherWorktree(row.gitDirId, gitDirId)) &&
          (!row.goneAt || isRecent(Date.parse(row.goneAt), longestMoveMs)) &&
          isAway(row),
      )
    },

    moveWorktree(move) {
      const { former, now } = move
      db.moveWorktree(move)
      return () => {
        // Pages must know it before they see the worktree under its new id.
        events.emit('worktree-moved', move)
        for (const taskId of db.boundTaskIds(now.id)) events.emit('review-items-changed', { taskId })
        notifyTasks(now.id)
        void moveWhatRuns(former.id, now)
      }
    },

    async followRenamedBranches(repo) {
      const { branches } = lib.forRepo(repo.path)
      // There are names of all branches that ever were, and few have been renamed.
      const renamed = await branches.findRenamedBranches(async (among) => {
        const named = await Promise.all(branchFacts.map((facts) => facts.listBranches(repo, among)))
        return named.flatMap((some) => [...some])
      })
      for (const [from, { to, at }] of renamed) {
        // The name was free then, and a later branch may have had it, and be deleted by now.
        const isOfLaterBranch = db
          .listWorktrees(repo.id)
          .some(({ branch, goneAt }) => branch === from && goneAt && Date.parse(goneAt) >= at + logPrecisionMs)
        if (isOfLaterBranch) continue
        for (const facts of branchFacts) await facts.renameBranch(repo, from, to)
      }
    },
  }
  return identities
}
