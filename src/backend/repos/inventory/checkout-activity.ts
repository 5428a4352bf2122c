/*
 * Gathers signs of what became of a worktree's branch: the pull requests linked to its tasks, how
 * those ended, and when the checkout was last touched. Missing data weakens an answer instead of
 * failing it.
 */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { BranchEvidence } from '#common/git/branch-inventory.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import { normalizeBranch } from '#backend/storage/tables/task-worktrees.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

/** The pull requests of the worktree's tasks that come from its branch, each once. */
export function listBranchPullRequestLinks(db: AppDatabase, worktreeId: string, branch: string): LinkRecord[] {
  const links = db
    .boundTaskIds(worktreeId)
    .flatMap((taskId) => db.listTaskLinks(taskId).map(({ link }) => link))
    .filter(({ kind, headBranch }) => kind === 'pr' && normalizeBranch(headBranch) === branch)
  // Tasks may share a link, so the map keeps one per id.
  return [...new Map(links.map((link) => [link.id, link])).values()]
}

export function toPullRequestOutcomes({ identifier, merged, state }: LinkRecord): BranchEvidence[] {
  // `#12` gives 12; a missing or unreadable identifier gives 0.
  const number = Number.parseInt(identifier?.replace(/^#/, '') ?? '', 10) || 0
  // Merged is tested first, since a merged pull request may also be in the state closed. An open
  // one yields no evidence.
  if (merged) return [{ kind: 'pullRequestMerged', number }]
  return state?.toLowerCase() === 'closed' ? [{ kind: 'pullRequestClosed', number }] : []
}

/** The latest of the folder's and the index's last change and the given times, in milliseconds. */
export async function readLatestActivity(
  checkout: RepositoryHandle,
  knownTimes: readonly (Date | string | undefined)[],
): Promise<number | undefined> {
  const changedAt = async (path: string) => (await stat(path)).mtimeMs
  // A path that can't be read counts as 0 and so never wins.
  const onDisk = await Promise.all([
    changedAt(checkout.path).catch(() => 0),
    checkout.config
      .getGitDir()
      .then(({ uri }) => changedAt(join(uri, 'index')))
      .catch(() => 0),
  ])
  // Missing and invalid dates also become 0, because NaN would spoil the maximum. If nothing is
  // known, the 0 turns into undefined.
  const known = knownTimes.map((time) => new Date(time ?? 0).getTime() || 0)
  return Math.max(0, ...onDisk, ...known) || undefined
}
