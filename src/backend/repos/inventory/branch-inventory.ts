/*
 * Puts together the list of a repository's local and remote branches, and answers closer questions
 * about a single one: whether it conflicts with the base, and whether its work has landed there.
 * The listing joins branch facts, worktrees, distances from the base and pull requests into one
 * entry per branch. Without a base or without pull request data it still succeeds, with nulls in
 * those fields, whereas the checks of a single branch refuse when no base is found. Deletion is
 * mixed into the same service.
 */
import type {
  BranchConflicts,
  BranchInventory,
  BranchInventoryEntry,
  LandedCheck,
} from '#common/git/branch-inventory.ts'
import type { ConflictCheckFailure } from '#common/git/conflict-check.ts'
import { splitBranchRemote, splitByRemoteNames, type _GitBranch } from '#backend/git/records/branch.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { wasTakenFromRemote } from '../network/push.ts'
import { createBaseDistances } from './base-distances.ts'
import { createBranchDeletion } from './branch-deletion.ts'
import { readBranchFacts } from './branch-facts.ts'
import { BranchInventoryError, requireBaseFor } from './branch-refusals.ts'
import { findInventoryBase } from './inventory-base.ts'
import { operationById, type InventoryParts } from './parts.ts'

/** Asking again would not help. */
const lastingConflictFailures = new Set<ConflictCheckFailure>(['unsupported', 'noMergeBase'])

/** The local branch of that name where there is one, else the remote branch. */
const refOfBranch = async (repo: RepositoryHandle, name: string) =>
  ((await repo.refs.validateReference(headsPrefix + name)) ? headsPrefix : remotesPrefix) + name

/** Every branch of a repository, with what a person needs to decide whether it can go. */
export function createBranchInventoryService(
  parts: Pick<InventoryParts, 'lib' | 'db' | 'git' | 'logger' | 'remoteAccess' | 'pullRequests'>,
) {
  const { git, logger, pullRequests } = parts
  const measure = createBaseDistances(parts)

  // A failed lookup turns into undefined, so hosts that can't be reached cost the listing its pull
  // requests and nothing else.
  const lookUpPullRequests = (repoId: string) =>
    pullRequests.listBranchPullRequests(repoId).catch((err: unknown) => {
      logger.warn('branch pull request lookup failed', { repoId, err })
      return undefined
    })

  async function listBranchInventory(
    repo: RepositoryHandle,
    repoId: string,
    options: { pullRequests?: boolean } = {},
  ): Promise<BranchInventory> {
    // Started before the git reads and awaited only after them, so the two run side by side. Its
    // failure is already caught, so it can't surface as an unhandled rejection if a git read
    // throws first.
    const lookup = options.pullRequests === false ? undefined : lookUpPullRequests(repoId)
    const base = await findInventoryBase(parts, repo)
    const [{ branches, baseTip, mergedBranches }, worktrees, remotes] = await Promise.all([
      readBranchFacts(repo, base, { remotes: true }),
      git.worktreeDiscover(repo.path, repoId),
      repo.remotes.getRemoteNames(),
    ])
    // Branches without a commit drop out here, since an empty array flattens to nothing.
    const tips = branches.flatMap(({ sha }) => sha ?? [])
    // The base's tip is known only if the base is among the listed branches. Otherwise `ahead` and
    // `behind` are null in all entries.
    const distances = baseTip ? await measure(repo, baseTip, tips) : undefined
    const pullRequestOf = await lookup
    const worktreeOf = new Map(worktrees.map((worktree) => [worktree.branch, worktree]))

    // Returns an array so that a ref can be left out: `flatMap` drops the empty one.
    function toEntries(branch: _GitBranch): BranchInventoryEntry[] {
      const { name, sha, upstream } = branch
      // The configured remote names are tried first, and the branch's own split serves when they
      // give none. `split` stays undefined for a local branch, which is how the rest tells the two
      // kinds apart.
      const split = branch.remote ? (splitByRemoteNames(name, remotes) ?? splitBranchRemote(branch)) : undefined
      // A remote's `HEAD` only points at another branch that has its own entry. A local branch of
      // that name has no split and stays.
      if (split?.name === 'HEAD') return []
      const nameWithoutRemote = split?.name ?? name
      // Compared without the remote, so with the base `origin/main` both `main` and `origin/main`
      // count as the base. Neither is then reported as merged.
      const isBase = nameWithoutRemote === base?.nameWithoutRemote
      // Worktrees are matched by local name only; a remote branch gets none, even if its name
      // reads the same.
      const worktree = split ? undefined : worktreeOf.get(name)
      const distance = sha ? distances?.get(sha) : undefined
      // Counts against an upstream that is gone mean nothing, so `toPush` and `toPull` become null
      // while `upstreamGone` is true.
      const tracking = upstream?.missing ? undefined : upstream?.state
      return [
        {
          name,
          kind: split ? 'remote' : 'local',
          remote: split?.remote ?? null,
          sha: sha ?? null,
          upstream: upstream?.name ?? null,
          upstreamGone: upstream?.missing ?? false,
          committedAt: branch.date?.toISOString() ?? null,
          worktreeId: worktree?.id ?? null,
          worktreePath: worktree?.path ?? null,
          isBase,
          merged: !isBase && mergedBranches.has(branch.refName),
          ahead: distance?.ahead ?? null,
          behind: distance?.behind ?? null,
          toPush: tracking?.ahead ?? null,
          toPull: tracking?.behind ?? null,
          pullRequest: pullRequestOf?.get(nameWithoutRemote) ?? null,
        },
      ]
    }
    return { repoId, base: base?.name ?? null, branches: branches.flatMap(toEntries) }
  }

  async function checkBranchConflicts(
    repo: RepositoryHandle,
    _repoId: string,
    branch: string,
  ): Promise<BranchConflicts> {
    const base = await requireBaseFor(parts, repo, branch)
    const answer = await repo.branches.getPotentialMergeConflicts(base.ref, await refOfBranch(repo, branch))
    if (answer.status === 'error') {
      const message = answer.message || 'Merge conflict detection is unavailable for this repository'
      // Lasting failures become a refusal with its own code, so a caller can tell them from a git
      // command that failed this once.
      throw lastingConflictFailures.has(answer.reason)
        ? new BranchInventoryError('conflict-check-unavailable', message)
        : commandFailed(message)
    }
    const files = answer.status === 'conflicts' ? answer.conflict.files.map(({ path }) => path) : []
    return { branch, base: base.name, files, count: files.length }
  }

  return {
    listBranchInventory: operationById(parts, listBranchInventory),
    checkBranchConflicts: operationById(parts, checkBranchConflicts),
    checkBranchLanded: operationById(parts, async (repo, _repoId, branch: string): Promise<LandedCheck | null> => {
      // Both refs are resolved to commits before the comparison, so the returned `tip` is exactly
      // the commit that was judged, even if the branch moves meanwhile. Deletion can take it as
      // `expected` and refuse when the branch has changed. An undecided comparison gives `landed:
      // null`, while a ref that can't be resolved gives null for the whole answer.
      const base = await requireBaseFor(parts, repo, branch)
      const refs = [await refOfBranch(repo, branch), base.ref]
      const [tip, baseTip] = await Promise.all(refs.map((ref) => repo.refs.validateReference(ref, { force: true })))
      if (!tip || !baseTip) return null
      const landing = await repo.landed.findUnlanded(tip, baseTip)
      return { tip, landed: landing.is === 'unknown' ? null : landing.is === 'landed' }
    }),
    wasTakenFromRemote: operationById(parts, (repo, _repoId, branch: string, upstream: string) =>
      wasTakenFromRemote(repo, branch, upstream),
    ),
    ...createBranchDeletion(parts),
  }
}

export type BranchInventoryService = ReturnType<typeof createBranchInventoryService>
