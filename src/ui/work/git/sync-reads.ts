import { queryOptions, useQuery } from '@tanstack/react-query'
import type { BranchLanded, SyncDetection, SyncOperation } from '#common/git/branch-sync.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { ReadOptions } from './git-reads.ts'
import { useManyReads } from './many-reads.ts'
import type { WorktreePlace } from './worktree-reads.ts'

type SyncClient = Pick<BackendClient, 'sync'>
type Target = string | null | undefined

/** A branch compared with its target. */
export interface BranchComparison extends SyncDetection {
  /** How the branch's work came to be on the target; null when it isn't there, absent until that is known. */
  landed?: BranchLanded | null
}

/** For answers that stay true until the repository changes, which is announced. */
const untilChanged = { staleTime: Infinity }

/** The operation as part of a query key: a rebase is the default and has none, so that its answers are shared. */
const keyedOperation = (operation: SyncOperation | undefined) => (operation === 'merge' ? operation : undefined)

const detectQuery = (
  { sync }: SyncClient,
  repoPath: string,
  target: Target,
  { enabled, operation }: { enabled: boolean; operation?: SyncOperation },
) =>
  queryOptions({
    queryKey: queryKeys.syncDetect(repoPath, target, keyedOperation(operation)),
    queryFn: ({ signal }) => withAbortSignal(sync, { signal }).detect(repoPath, target, operation),
    enabled: enabled && repoPath !== '',
    ...untilChanged,
  })

/**
 * Whether the branch's commits may be on the target already. Finding copies of them takes long, so it is asked for only
 * then.
 */
const mayHaveLanded = (detection: SyncDetection | undefined): boolean =>
  Boolean(detection?.target) && (detection!.ahead > 0 || detection!.behind > 0)

const landedQuery = (
  { sync }: SyncClient,
  repoPath: string,
  target: Target,
  { enabled, detection }: { enabled: boolean; detection: SyncDetection | undefined },
) =>
  queryOptions({
    // The key has the branch's last commit, because an answer doesn't hold for later ones.
    queryKey: queryKeys.syncLanded(repoPath, target, detection?.head),
    queryFn: ({ signal }) => withAbortSignal(sync, { signal }).landed(repoPath, target),
    enabled: enabled && repoPath !== '' && mayHaveLanded(detection),
    ...untilChanged,
  })

const merge = (detection: SyncDetection, landed: BranchLanded | null | undefined): BranchComparison => ({
  ...detection,
  landed: mayHaveLanded(detection) ? landed : null,
})

interface ForecastOptions extends ReadOptions {
  /** The update whose conflicts are predicted; a rebase by default. */
  operation?: SyncOperation
}

/**
 * Compares a branch with its target. The query's state is that of the comparison; `landed` is added when it is known.
 */
export function useSyncDetect(
  repoPath: string | undefined,
  target?: Target,
  { enabled = true, operation }: ForecastOptions = {},
) {
  const client = useBackendClient()
  const detect = useQuery(detectQuery(client, repoPath ?? '', target, { enabled, operation }))
  const { data: detection, isPending, isLoading, isFetching, isError, error, refetch } = detect
  const landed = useQuery(landedQuery(client, repoPath ?? '', target, { enabled, detection })).data
  return { data: detection && merge(detection, landed), isPending, isLoading, isFetching, isError, error, refetch }
}

export interface SyncDetections {
  /** The comparisons by worktree id. */
  detects: ReadonlyMap<string, BranchComparison>
  failed: readonly string[]
  /** The worktrees of which it isn't known yet whether their branch has landed. */
  landedPending: readonly string[]
}

export function useSyncDetectMany(
  worktrees: readonly WorktreePlace[],
  { enabled = true }: ReadOptions = {},
): SyncDetections {
  const client = useBackendClient()
  const placed = worktrees.filter(({ path }) => path !== '')
  const detections = useManyReads(
    placed.map(({ id, path }) => ({ key: id, query: detectQuery(client, path, null, { enabled }) })),
  )
  const landed = useManyReads(
    placed.map(({ id, path }) => ({
      key: id,
      query: landedQuery(client, path, null, { enabled, detection: detections.loaded.get(id) }),
    })),
  )
  return {
    detects: new Map([...detections.loaded].map(([id, detection]) => [id, merge(detection, landed.loaded.get(id))])),
    failed: detections.failed,
    landedPending: enabled ? landed.pending : [],
  }
}

/** The commits that came onto the target since the branch left it. */
export function useLandedOnTarget(repoPath: string | undefined, target: Target, { enabled = true }: ReadOptions = {}) {
  const { sync } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.syncLandedOnTarget(repoPath ?? '', target),
    queryFn: ({ signal }) => withAbortSignal(sync, { signal }).landedOnTarget(repoPath ?? '', target),
    enabled: enabled && Boolean(repoPath),
    ...untilChanged,
  })
}

/** The conflicts that an update would bring. */
export function useConflictPreview(
  repoPath: string | undefined,
  target?: Target,
  { enabled = true, operation }: ForecastOptions = {},
) {
  const { sync } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.syncConflictPreview(repoPath ?? '', target, keyedOperation(operation)),
    queryFn: () => sync.conflictPreview(repoPath ?? '', target, operation),
    enabled: enabled && Boolean(repoPath),
  })
}

export function useBaseCandidates(repoPath: string | undefined, { enabled = true }: ReadOptions = {}) {
  const { sync } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.syncBaseCandidates(repoPath ?? ''),
    queryFn: () => sync.baseCandidates(repoPath ?? ''),
    enabled: enabled && Boolean(repoPath),
  })
}

export function useSyncStatus(
  repoPath: string | undefined,
  branch?: string | null,
  { enabled = true }: ReadOptions = {},
) {
  const { sync } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.syncStatus(repoPath ?? '', branch),
    // During an update the status changes step by step, so an overtaken read is ended.
    queryFn: ({ signal }) => withAbortSignal(sync, { signal }).status(repoPath ?? '', branch),
    enabled: enabled && Boolean(repoPath),
  })
}

/** How the conflicts of a prepared update were resolved, whichever window requested it. */
export function useSyncReview(repoPath: string, branch: string, resultSha: string | undefined) {
  const { sync } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.syncReview(repoPath, branch, resultSha),
    queryFn: ({ signal }) => withAbortSignal(sync, { signal }).review(repoPath, branch),
    enabled: resultSha !== undefined,
    ...untilChanged,
  })
}

/** Whether a language model is set up and answers. Read afresh, because its settings can change in another window. */
export function useModelStatus() {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.modelStatus(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).getModelStatus(),
    refetchOnMount: 'always',
  })
}
