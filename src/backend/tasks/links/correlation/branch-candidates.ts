import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { isGitHostProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { BranchReadOptions, BranchReads } from '../lookups/branch-reads.ts'
import { planBranchMatch, selectBranchMatchPullRequests, type BranchMatches } from './branch-match.ts'
import { readCheckout, type Checkout } from './checkouts.ts'
import { worktreeConcurrency, type CorrelationCache } from './correlation-cache.ts'

export interface WorktreeRef {
  repoId: string
  worktreeId: string
}

export interface BranchCandidates extends BranchMatches {
  checkout: Checkout
  /** The failures of hosts that did not answer. The lists hold what the others found. */
  failures: { providerId: ProviderId; error: unknown }[]
  isHidden: boolean
}

/**
 * The open and merged pull requests of each worktree's branch, in the order of the worktrees. Undefined for a worktree
 * that is gone or on no branch. While no git host is connected, all are undefined and git isn't asked either.
 */
export async function readBranchCandidates(
  cache: CorrelationCache,
  branchReads: BranchReads,
  worktrees: readonly WorktreeRef[],
  options?: BranchReadOptions,
): Promise<PromiseSettledResult<BranchCandidates | undefined>[]> {
  const providers = await cache.providers()
  const hasHost = providers.some(({ id, connected }) => connected && isGitHostProvider(id))
  const planned = await mapSettledWithConcurrency(worktrees, worktreeConcurrency, async ({ repoId, worktreeId }) => {
    const context = hasHost && (await cache.readCorrelationContext(repoId, worktreeId))
    const checkout = context && (await readCheckout(cache, context))
    if (!checkout) return undefined
    const { repoPath } = context
    const [identities, defaultBranches] = await Promise.all([
      cache.identities(repoPath),
      cache.defaultBranches(repoPath),
    ])
    return {
      checkout,
      plan: planBranchMatch(context, checkout.branches, { ...identities, providers, defaultBranches }),
    }
  })
  const targets = planned.flatMap((one) => (one.status === 'fulfilled' && one.value?.plan.targets) || [])
  const results = await branchReads.read(targets, options)

  return planned.map((one) => {
    if (one.status === 'rejected') return one
    if (!one.value) return { status: 'fulfilled', value: undefined }
    const { checkout, plan } = one.value
    const failures = plan.targets.flatMap((target) => {
      const result = results.get(target)
      return result?.status === 'failed' ? [{ providerId: target.providerId, error: result.error }] : []
    })
    const matches = selectBranchMatchPullRequests(plan, results, { includeMerged: true })
    return { status: 'fulfilled', value: { ...matches, checkout, failures, isHidden: plan.isHidden } }
  })
}
