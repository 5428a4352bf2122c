/*
 * Reads the inventories of worktrees and branches from the back end through the query cache. The
 * worktree hook joins the cached list with a refresh and a closer inspection of its entries, while
 * the branch hook runs one query per trusted repository and folds the answers into a map. The
 * slower question whether a branch has landed is kept apart as query options, for a caller to run
 * per row.
 */
import { queryOptions, useMutation, useQueries, useQuery, useQueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { WorktreeInventoryEntry } from '#common/git/worktree-inventory.ts'
import { useWorktreeInventoryInspection, worktreeInventoryRefreshOptions } from '#ui/changes/data/worktree-inventory.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { buildBranchRows, isStaleBranch, type BranchRow } from './branches.ts'

/**
 * One shared array, so that the entries keep their identity between renders while there is no
 * data. A literal in the hook would be a new array each time.
 */
const noEntries: readonly WorktreeInventoryEntry[] = []

/** Every worktree of the catalogue, each looked at more closely while the person reads. */
export function useWorktreeInventory() {
  const { git } = useBackendClient()
  const queryClient = useQueryClient()
  const { data, error, refetch } = useQuery({
    queryKey: queryKeys.worktreeInventory(),
    // Passing the signal on lets a cancelled query abort its request.
    queryFn: ({ signal }) => withAbortSignal(git, { signal }).listWorktreeInventory(),
  })
  const { mutate: refresh, isPending } = useMutation(worktreeInventoryRefreshOptions(git, queryClient))
  const entries = data?.entries ?? noEntries
  const isInspecting = useWorktreeInventoryInspection(entries)
  return { inventory: data, entries, error, refetch, refresh, isRefreshing: isPending, isInspecting }
}

export interface RepoBranches {
  base: string | null
  rows: readonly BranchRow[]
}

/** Lists, for each repository, the branches that look finished and have no worktree. */
export function useStaleBranches(repos: readonly RepoRecord[]): ReadonlyMap<string, RepoBranches> {
  const { git } = useBackendClient()
  // Repositories that aren't trusted are not asked for their branches, and so have no key in the
  // map.
  const trusted = useMemo(() => repos.filter((repo) => repo.trusted), [repos])
  const found = useQueries({
    queries: trusted.map(({ id }) => ({
      queryKey: queryKeys.branchInventory(id),
      queryFn: ({ signal }: { signal: AbortSignal }) =>
        withAbortSignal(git, { signal }).listBranchInventory(id, { pullRequests: true }),
    })),
    combine: (reads) =>
      reads.flatMap(({ data }) => {
        // A read that is pending or failed without data is left out. A missing key therefore means
        // "not known", while empty `rows` means that nothing looks finished.
        if (!data) return []
        const { repoId, base, branches } = data
        const rows = buildBranchRows(branches).filter((row) => isStaleBranch(row, base))
        return [[repoId, { base, rows }] as const]
      }),
  })
  return useMemo(() => new Map(found), [found])
}

/** Whether the base has the branch's work, though under other commits. That takes git a while, so only shown rows ask. */
export const branchLandedQuery = (git: BackendClient['git'], repoId: string, { name, local, merged }: BranchRow) =>
  queryOptions({
    queryKey: queryKeys.branchLanded(repoId, name, local?.sha ?? ''),
    // The key holds the local commit, so a branch that moves gets a new query, though an answer
    // never goes stale by age. A missing answer counts as not landed. Branches already merged, or
    // without a local copy, are not asked about.
    queryFn: async ({ signal }) =>
      (await withAbortSignal(git, { signal }).checkBranchLanded(repoId, name))?.landed ?? false,
    enabled: local !== null && !merged,
    staleTime: Infinity,
  })
