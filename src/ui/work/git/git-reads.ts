import { useQuery } from '@tanstack/react-query'
import type { LogRequest, LogScope } from '#common/git/branch-log.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** Whether a read is wanted already; it is by default. */
export interface ReadOptions {
  enabled?: boolean
}

export interface LogOptions extends Pick<LogRequest, 'maxCount' | 'includeStats'>, LogScope {}

/** The history stays on screen while a new commit is read into it. */
export function useGitLog(repoPath: string, options: LogOptions = {}) {
  const { git } = useBackendClient()
  const { maxCount, targetBranch, baseSha, headSha, includeStats = false, localOnly = false } = options
  const queryKey = queryKeys.gitLogScoped(repoPath, maxCount, targetBranch, includeStats, baseSha, localOnly, headSha)
  return useQuery({
    queryKey,
    queryFn: () => git.log(repoPath, { maxCount, scope: { targetBranch, baseSha, localOnly, headSha }, includeStats }),
    enabled: repoPath !== '',
    placeholderData: (previous, query) =>
      query?.queryKey.slice(0, -1).every((part, index) => part === queryKey[index]) ? previous : undefined,
  })
}

/** Where an unpublished branch would go; null when there is no such place. */
export function useGitPublishTarget(repoPath: string | undefined, { enabled = true }: ReadOptions = {}) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitPublishTarget(repoPath ?? ''),
    queryFn: () => git.getPublishTarget(repoPath ?? ''),
    enabled: Boolean(repoPath) && enabled,
  })
}

/** Null before the first commit. */
export function useLastCommit(repoPath: string | undefined, { enabled = true }: ReadOptions = {}) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitLastCommit(repoPath ?? ''),
    queryFn: () => git.getLastCommit(repoPath ?? ''),
    enabled: Boolean(repoPath) && enabled,
  })
}
