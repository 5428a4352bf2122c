/*
 * Reads a branch choice from an untyped value and rebuilds it member by member, so members it
 * doesn't know are left behind. A missing or mistyped required member rejects the whole choice,
 * while an unusable optional one is merely left out, its key included.
 */
import { recordOf } from '#common/json/read.ts'

const strategies = ['main', 'branch', 'new-branch', 'pr-branch'] as const

/** The branch that a composer has chosen in one repository. */
export interface BranchTarget {
  repoId: string
  fromPlace?: string
  value: {
    strategy: (typeof strategies)[number]
    branch: string | null
    worktree: boolean
    branchName: string
    headRepo?: { owner: string; cloneHttps?: string; cloneSsh?: string }
    baseBranch?: string
    baseRefOverride?: 'local'
    forkedFrom?: 'current'
    upstreamRemote?: string
  }
}

/**
 * TypeScript can infer a type predicate from this body, and the checks below rely on it to narrow
 * `unknown` to `string`.
 */
const isText = (value: unknown) => typeof value === 'string'

export function parseBranchTarget(raw: unknown): BranchTarget | undefined {
  const { repoId, fromPlace, value } = recordOf(raw) ?? {}
  const stored = recordOf(value) ?? {}
  const { branch, worktree, branchName, baseBranch, upstreamRemote } = stored
  const strategy = strategies.find((known) => known === stored.strategy)
  if (!isText(repoId) || !strategy || typeof worktree !== 'boolean' || !isText(branchName)) return undefined
  // Null is a valid branch, but a missing one is undefined and rejects the choice.
  if (branch !== null && !isText(branch)) return undefined
  const { owner, cloneHttps, cloneSsh } = recordOf(stored.headRepo) ?? {}
  // Without a usable `owner` these are discarded along with `headRepo`.
  const addresses = { ...(isText(cloneHttps) && { cloneHttps }), ...(isText(cloneSsh) && { cloneSsh }) }
  return {
    repoId,
    ...(isText(fromPlace) && { fromPlace }),
    value: {
      strategy,
      branch,
      worktree,
      branchName,
      ...(isText(owner) && { headRepo: { owner, ...addresses } }),
      ...(isText(baseBranch) && { baseBranch }),
      ...(stored.baseRefOverride === 'local' && { baseRefOverride: 'local' }),
      ...(stored.forkedFrom === 'current' && { forkedFrom: 'current' }),
      ...(isText(upstreamRemote) && { upstreamRemote }),
    },
  }
}
