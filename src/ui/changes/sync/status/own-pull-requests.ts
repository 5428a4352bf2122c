/*
 * Picks out the pull requests that belong to a worktree's own branch and reduces them to the few
 * fields its status needs. useOwnPullRequests applies both steps to the correlations query.
 */
import { useQuery } from '@tanstack/react-query'
import type { CorrelatedPullRequest } from '#common/tasks/correlations.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { worktreeCorrelationsQuery } from '#ui/providers/data/link-correlations.ts'

/** A pull request whose head is a worktree's branch. */
export interface OwnPullRequest {
  number: number
  open: boolean
  merged: boolean
  /** The commit that it is at, or was merged at. */
  headSha?: string | undefined
  reviewDecision?: string | undefined
}

/**
 * Either sign is enough: a pull request that was found by another source still counts if its
 * branch matched too.
 */
export const isOwnPullRequest = ({ source, branchMatched }: CorrelatedPullRequest): boolean =>
  source === 'branch-match' || branchMatched === true

export const ownPullRequestsOf = (pullRequests: readonly CorrelatedPullRequest[]): OwnPullRequest[] =>
  pullRequests.filter(isOwnPullRequest).map(({ entry: { pullRequest } }) => {
    const { number, state, merged, headSha, reviewDecision } = pullRequest
    return { number, open: state === 'open', merged, headSha, reviewDecision }
  })

/**
 * One shared array, so that the result keeps its identity between renders while there is no data.
 */
const none: readonly OwnPullRequest[] = []

/** None while they aren't known. */
export function useOwnPullRequests(
  { repoId, worktreeId }: { repoId: string; worktreeId: string },
  taskId: string | null,
): readonly OwnPullRequest[] {
  const { data } = useQuery({
    ...worktreeCorrelationsQuery(useBackendClient(), { repoId, worktreeId, taskId }),
    // Only this reader sees the reduced list; the cache keeps the full correlations for others
    // with the same query.
    select: (correlations) => ownPullRequestsOf(correlations?.pullRequests ?? []),
  })
  return data ?? none
}
