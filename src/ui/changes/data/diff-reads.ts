/*
 * Offers the reads of diffs as cached queries: summaries of a commit, a base or a range, the diffs
 * of single files, and searches. Each hook accepts missing inputs and stays idle until it has what
 * it needs. Summaries are retried under a common rule, while diffs of files go through the shared
 * batcher, so that many of them cost few calls.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import type { Diff, DiffFileReference, DiffSearchRequest, DiffSource } from '#common/git/diffs.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ConnectionLostError, errorCodeOf } from '#ui/foundation/client/errors.ts'
import { diffFileBatcherOf } from './diff-file-batches.ts'
import type { ReadOptions } from '#ui/work/git/git-reads.ts'
import { useManyReads, type FilesMeta, type ManyReads } from '#ui/work/git/many-reads.ts'

/**
 * Git fails when a file goes while it is compared, which happens as long as an agent writes. A coded refusal is for good,
 * and after a lost connection everything is read anew.
 */
const retrySummary = (failures: number, error: Error) =>
  failures < 2 && errorCodeOf(error) === undefined && !(error instanceof ConnectionLostError)

/**
 * Like the other summaries, it is tried three times at most, and only once after a coded error or
 * a lost connection.
 */
export function useCommitDiffSummary(repoPath: string | undefined, hash: string | undefined) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitDiffCommitSummary(repoPath ?? '', hash ?? ''),
    // The empty fallbacks only satisfy the types, as `enabled` holds the query back until both
    // values are there.
    queryFn: () => git.diffCommitSummary(repoPath ?? '', hash ?? ''),
    enabled: Boolean(repoPath && hash),
    retry: retrySummary,
  })
}

/** The working tree set against a commit; without one, against where the branch left its base. */
export function useBaseDiffSummary(repoPath: string | undefined, baseSha: string | null | undefined) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitDiffBaseSummary(repoPath ?? '', baseSha),
    // A missing base is a valid request here, so only the path is needed to run. Null is turned
    // into undefined for the call.
    queryFn: () => git.diffBaseSummary(repoPath ?? '', baseSha ?? undefined),
    enabled: Boolean(repoPath),
    retry: retrySummary,
  })
}

export function useRangeDiffSummary(
  repoPath: string | undefined,
  range: { from: string; to: string } | null | undefined,
) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitDiffRangeSummary(repoPath ?? '', range?.from ?? '', range?.to ?? ''),
    // `range` is set whenever this runs, because `enabled` asks for it.
    queryFn: () => git.diffRangeSummary(repoPath ?? '', range!),
    enabled: Boolean(repoPath && range),
    retry: retrySummary,
  })
}

/** Names a file among the answers of `useDiffFiles`. */
export const diffFileKey = ({ path, oldPath }: DiffFileReference): string =>
  oldPath === undefined ? path : `${path}\0${oldPath}`

/**
 * The key is built from the same parts as the batcher's own, so one cache entry stands for one
 * batched request. A renamed file lists both its paths in `meta`.
 */
export const diffFileQuery = (
  client: { git: Pick<BackendClient['git'], 'diffFiles'> },
  repoPath: string,
  source: DiffSource,
  file: DiffFileReference,
) =>
  queryOptions({
    queryKey: queryKeys.gitDiffFile(repoPath, source, file),
    // Passing the signal on lets a read that nobody needs any more leave the batch before it is
    // sent.
    queryFn: ({ signal }) => diffFileBatcherOf(client).ask({ repoPath, source, file }, signal),
    meta: { files: file.oldPath === undefined ? [file.path] : [file.path, file.oldPath] } satisfies FilesMeta,
  })

/** The diffs of single files, each by its `diffFileKey`. */
export function useDiffFiles(
  repoPath: string,
  source: DiffSource | null | undefined,
  files: readonly DiffFileReference[],
  { enabled = true }: ReadOptions = {},
): ManyReads<Diff> {
  const client = useBackendClient()
  // Without a source the list is empty, so the `source!` below is never reached with a missing
  // one.
  const wanted = enabled && source ? files : []
  // The key tells a renamed file from a plain one at the same path, since it also holds the old
  // path.
  return useManyReads(
    wanted.map((file) => ({ key: diffFileKey(file), query: diffFileQuery(client, repoPath, source!, file) })),
  )
}

export function useDiffSearch(
  repoPath: string,
  source: DiffSource | null | undefined,
  search: Omit<DiffSearchRequest, 'source'> | null | undefined,
) {
  const { git } = useBackendClient()
  // The defaults give the query key a full shape even while there is no search.
  const { query = '', options = {}, scope = 'changes' } = search ?? {}
  return useQuery({
    queryKey: queryKeys.gitDiffSearch(repoPath, source ?? { kind: 'working' }, query, options, scope),
    // Using the signal makes the query cancel a search once its text has changed and nothing shows
    // it any more.
    queryFn: ({ signal }) =>
      withAbortSignal(git, { signal }).diffSearch(repoPath, { source: source!, query, options, scope }),
    enabled: Boolean(repoPath && source && search),
  })
}
