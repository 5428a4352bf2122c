import { useQuery } from '@tanstack/react-query'
import type { LogRequest, LogScope } from '#common/git/branch-log.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** Set `enabled` to false to read nothing yet. */
export interface ReadOptions {
  enabled?: boolean
}

export interface LogOptions extends Pick<LogRequest, 'maxCount' | 'includeStats'>, LogScope {}

/** The commits of a repository. While they are read again, the earlier ones stay on screen. */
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

/** The remote and name to which an unpublished branch would be pushed; null when there is no remote for it. */
export function useGitPublishTarget(repoPath: string | undefined, { enabled = true }: ReadOptions = {}) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitPublishTarget(repoPath ?? ''),
    queryFn: () => git.getPublishTarget(repoPath ?? ''),
    enabled: Boolean(repoPath) && enabled,
  })
}

/** The last commit; null when there is none yet. */
export function useLastCommit(repoPath: string | undefined, { enabled = true }: ReadOptions = {}) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitLastCommit(repoPath ?? ''),
    queryFn: () => git.getLastCommit(repoPath ?? ''),
    enabled: Boolean(repoPath) && enabled,
  })
}
