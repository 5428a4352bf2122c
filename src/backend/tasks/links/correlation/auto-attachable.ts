/*
 * Reads the branch candidates of many worktrees in one batch, then narrows each worktree's
 * candidates on its own. Results are matched to worktrees by position, so each step must keep the
 * order of the distinct keys. A failure stays with its worktree as a rejected entry.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { BranchReadOptions, BranchReads } from '../lookups/branch-reads.ts'
import { readBranchCandidates, type BranchCandidates, type WorktreeRef } from './branch-candidates.ts'
import { candidateOfRow, proveCheckoutHead } from './checkouts.ts'
import { createCorrelationCache, worktreeConcurrency, type CorrelationParts } from './correlation-cache.ts'

/** Pull requests of worktrees by `worktreeKey`. */
export type AutoAttachableLookups = ReadonlyMap<string, PromiseSettledResult<ProviderPullRequestRow[]>>

export type GetAutoAttachablePrsBatch = (
  worktrees: readonly WorktreeRef[],
  options?: BranchReadOptions,
) => Promise<AutoAttachableLookups>

/**
 * The NUL keeps the ids apart: without it, `a` with `bc` and `ab` with `c` would give the same
 * key.
 */
export const worktreeKey = ({ repoId, worktreeId }: WorktreeRef): string => `${repoId}\0${worktreeId}`

/**
 * Finds the pull requests that belong to a worktree: the open ones of its branch, and those that were merged since it
 * has a task.
 */
export function createAutoAttachableLookup(
  parts: CorrelationParts & { branchReads: BranchReads },
): GetAutoAttachablePrsBatch {
  const { db, git, branchReads } = parts

  async function select({ open, merged, checkout, failures }: BranchCandidates): Promise<ProviderPullRequestRow[]> {
    // With nothing open, a host's failure rejects the worktree, so that an unanswered question
    // isn't taken for "no pull requests". With something open, the partial list is used.
    if (failures[0] && open.length === 0) throw failures[0].error
    if (merged.length === 0) return open
    const { worktreeId } = checkout.checkout
    const boundSince = Date.parse(db.getWorktreeBindings(worktreeId).at(-1)?.addedAt ?? '')
    const own = [...open]
    // The added second makes up for cut-off fractions: closed at 10:00:05 and bound at 10:00:05.4
    // still counts. The negated comparison also skips dates that don't parse, because NaN fails
    // it.
    for (const row of merged) {
      // Hosts count in seconds.
      if (!(Date.parse(row.pullRequest.closedAt ?? '') + 1000 > boundSince)) continue
      // Comes after the date test, so git is asked only about merges in time. Anything short of
      // `holds` leaves the row out.
      if ((await proveCheckoutHead(git, candidateOfRow(row), checkout, { mayRefute: false })) === 'holds') own.push(row)
    }
    return own
  }

  return async (worktrees, options) => {
    const distinct = new Map(worktrees.map((worktree) => [worktreeKey(worktree), worktree]))
    const results = await readBranchCandidates(
      createCorrelationCache(parts),
      branchReads,
      [...distinct.values()],
      options,
    )
    // Rethrowing keeps a failed read rejected under its key. A worktree without candidates gets an
    // empty list instead.
    const selected = await mapSettledWithConcurrency(results, worktreeConcurrency, (result) => {
      if (result.status === 'rejected') throw result.reason
      return result.value ? select(result.value) : []
    })
    return new Map([...distinct.keys()].map((key, index) => [key, selected[index]!]))
  }
}
