import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { LogEntry } from '#common/git/branch-log.ts'
import type { DiffSource, DiffSummary, DiffSummaryFile } from '#common/git/diffs.ts'
import type { MergeBaseAnswer } from '#common/git/merge-targets.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { useBaseDiffSummary, useCommitDiffSummary, useRangeDiffSummary } from './diff-reads.ts'
import { useGitLog } from '#ui/work/git/git-reads.ts'

/** The list of a scope that a file stands in; `incoming` and `untouched` are those of files outside of every scope. */
export type ScopeSection = 'working' | 'all' | 'commit'

export const sectionOfScope = ({ kind }: DiffScope): ScopeSection =>
  kind === 'working' ? 'working' : kind === 'commits' ? 'commit' : 'all'

/** Where the worktree's branch left its base. */
export function useMergeBase(repoPath: string | undefined) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitMergeBaseRoot(repoPath ?? ''),
    queryFn: () => git.mergeBase(repoPath ?? ''),
    enabled: Boolean(repoPath),
  })
}

export const branchCommitLimit = 250

/** The branch's own commits since its base, newest first; one more than the limit when there are more. */
export const useBranchCommits = (repoPath: string | undefined) =>
  useGitLog(repoPath ?? '', { maxCount: branchCommitLimit + 1, includeStats: true, localOnly: true })

interface ScopeFacts {
  /** Absent while it is being looked for. */
  base: MergeBaseAnswer | undefined
  /** Newest first; absent while they are read. */
  commits: readonly LogEntry[] | undefined
}

/** What is compared to show a scope; null while that isn't known, and for what has nothing to compare. */
export function sourceOfScope(scope: DiffScope, { base, commits }: ScopeFacts): DiffSource | null {
  const parentOf = (hash: string) => commits?.find((commit) => commit.hash === hash)?.parents[0]
  switch (scope.kind) {
    case 'working':
      return { kind: 'working' }
    case 'all':
      if (!base) return null
      return base.sha === null ? { kind: 'working' } : { kind: 'base', baseSha: base.sha }
    case 'working-run': {
      const baseSha = parentOf(scope.oldest)
      return baseSha === undefined ? null : { kind: 'base', baseSha }
    }
    case 'commits': {
      const { pick } = scope
      if (pick && pick.oldest === pick.newest) return { kind: 'commit', hash: pick.newest }
      const from = pick ? parentOf(pick.oldest) : base?.sha
      const to = pick ? pick.newest : commits?.[0]?.hash
      return from && to ? { kind: 'range', from, to } : null
    }
  }
}

export interface ScopeFiles<Section extends string = ScopeSection> {
  section: Section
  /** Null while it isn't known, and for what has nothing to compare. */
  source: DiffSource | null
  summary: DiffSummary | undefined
  /** One for each file, in the order of their paths. */
  keys: readonly FileKey[]
  isPending: boolean
  error: Error | null
  retry: () => void
}

const noFiles: readonly DiffSummaryFile[] = []

/** Which files a scope of a worktree's changes has, without their lines. It follows what changes on the disk. */
export function useScopeFiles(repoPath: string | undefined, scope: DiffScope): ScopeFiles {
  const base = useMergeBase(repoPath)
  const commits = useBranchCommits(repoPath)
  const found = sourceOfScope(scope, { base: base.data, commits: commits.data })
  const sourceKey = JSON.stringify(found)
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- the key stands for the source
  const source = useMemo(() => found, [sourceKey])
  const reads = {
    working: useWorkingSummary(source?.kind === 'working' ? repoPath : undefined),
    base: useBaseDiffSummary(
      source?.kind === 'base' ? repoPath : undefined,
      source?.kind === 'base' ? source.baseSha : null,
    ),
    commit: useCommitDiffSummary(repoPath, source?.kind === 'commit' ? source.hash : undefined),
    range: useRangeDiffSummary(repoPath, source?.kind === 'range' ? source : undefined),
  }
  const read = source ? reads[source.kind] : undefined
  const failed = [base, commits].find(({ error, data }) => error && data === undefined)
  const section = sectionOfScope(scope)
  const summary = read?.data
  const keys = useMemo(() => (summary?.files ?? noFiles).map(({ path }) => ({ path, section })), [summary, section])
  const isPending = read ? read.isPending : !failed && (base.isPending || commits.isPending)
  const error = read ? (read.data ? null : read.error) : (failed?.error ?? null)
  const retries = useLatest(() => {
    for (const each of [base, commits]) if (each.error) void each.refetch()
    void read?.refetch()
  })
  return useMemo(
    () => ({ section, source, summary, keys, isPending, error, retry: () => retries.current() }),
    [section, source, summary, keys, isPending, error, retries],
  )
}

/** What isn't committed yet. */
export function useWorkingSummary(repoPath: string | undefined) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: [...queryKeys.gitDiffWorking(repoPath ?? ''), 'summary'],
    queryFn: () => git.diffWorkingSummary(repoPath ?? ''),
    enabled: Boolean(repoPath),
  })
}
