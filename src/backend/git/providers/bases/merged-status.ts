/*
 * Tells whether a branch's work has arrived in a target, for one pair with a degree of confidence
 * or for many branches by containment alone. The single check goes through the cache. If a remote
 * target lacks the work, it is repeated against a local branch that tracks the target, which finds
 * merges that were not pushed yet.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isPassThroughError } from '#backend/git/process/errors.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import { createReference } from '#backend/git/records/reference.ts'
import type { SubProviderContext } from '../context.ts'
import type { BranchMergedStatus, MergedStatusReads } from './types.ts'

const notMerged: BranchMergedStatus = { merged: false }
/**
 * Containment is the strongest evidence and a squash the weakest.
 */
const confidenceOf = { contained: 'highest', copied: 'high', squashed: 'medium' } as const

export function createMergedStatusReads({ git, cache, provider }: SubProviderContext): MergedStatusReads {
  async function getBranchMergedStatusCore(
    cwd: string,
    branch: string,
    target: string,
    cancellation: AbortSignal,
  ): Promise<BranchMergedStatus> {
    const landing = await provider.landed.findUnlanded(cwd, branch, target, cancellation)
    // Not remembered, and any doubt counts as not merged.
    if (landing.is === 'unknown') throw new Error(landing.reason)
    return landing.is === 'landed' ? { merged: true, confidence: confidenceOf[landing.how] } : notMerged
  }

  function getCachedBranchMergedStatus(repoPath: string, branch: _GitBranch, target: _GitBranch, signal?: AbortSignal) {
    // A full ref can't be taken for a tag or a file of the same name.
    const [branchRef, targetRef] = [branch, target].map((each) => (each.detached ? each.ref : each.refName)) as [
      string,
      string,
    ]
    // A ref name can't hold a NUL, so two different pairs can't share a key.
    return cache
      .getBranchMergedStatus(
        repoPath,
        `${branchRef}\0${targetRef}`,
        (path, _, readSignal) => getBranchMergedStatusCore(path, branchRef, targetRef, readSignal),
        signal,
      )
      .catch((err: unknown) => {
        // Pass-through errors must reach the caller. Others, with the one thrown above for an
        // unknown landing, become "not merged" here, outside the read that was handed to the
        // cache.
        if (isPassThroughError(err)) throw err
        Logger.log('trace', undefined, `Unable to tell whether '${branch.name}' is merged into '${target.name}'`, err)
        return notMerged
      })
  }

  return {
    async getBranchMergedStatus(repoPath, branch, target, signal) {
      // A branch compared with itself or its own upstream would look merged as soon as it was
      // pushed.
      if (branch.name === target.name || branch.upstream?.name === target.name) return notMerged
      const status = await getCachedBranchMergedStatus(repoPath, branch, target, signal)
      if (status.merged || !target.remote) return status

      const tracking = await provider.branches.getBranches(
        repoPath,
        { filter: ({ upstream }) => upstream?.name === target.name },
        signal,
      )
      // Branches that were cut from the target track it too.
      const local = tracking.values.find(({ name }) => name === target.nameWithoutRemote) ?? tracking.values[0]
      // A local branch at the target's commit would only repeat the answer above, and the branch
      // itself would contain all of its own work.
      if (!local || local.name === branch.name || local.sha === target.sha) return notMerged
      const localStatus = await getCachedBranchMergedStatus(repoPath, branch, local, signal)
      if (!localStatus.merged) return notMerged
      const { id, name, remote, upstream, sha } = local
      // `localBranchOnly` tells the caller that the target itself does not have the work yet.
      return {
        ...localStatus,
        localBranchOnly: createReference(name, local.repoPath, { refType: 'branch', id, name, remote, upstream, sha }),
      }
    },

    async getMergedBranches(cwd, target, options, cancellation) {
      const args = [
        `--merged=${target}`,
        '--format=%(refname)%09%(symref)',
        'refs/heads',
        options?.remotes ? 'refs/remotes' : undefined,
      ]
      const { stdout } = await git.run({ cwd, cancellation }, 'for-each-ref', ...args)
      // A symbolic ref has text after the tab and is dropped: `refs/heads/main` followed by a bare
      // tab is kept, while `refs/remotes/origin/HEAD` pointing to `refs/remotes/origin/main` is
      // not. No match gives null, which makes an empty set.
      return new Set(stdout.match(/^[^\t\n]+(?=\t$)/gm))
    },
  }
}
