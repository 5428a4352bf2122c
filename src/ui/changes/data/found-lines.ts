import type { FoundLines, LinesRequest } from '#common/git/found-lines.ts'
import { contentHashKey } from '#common/text/content-hash.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useManyReads, type FilesMeta } from '#ui/work/git/many-reads.ts'

/**
 * Where lines that somebody saw are now, by the keys of the requests. Null where that can't be told. Without an answer yet they
 * are left out.
 */
export function useFoundLines(
  repoPath: string | undefined,
  requests: ReadonlyMap<string, LinesRequest>,
): ReadonlyMap<string, FoundLines | null> {
  const { git } = useBackendClient()
  const reads = repoPath === undefined ? [] : [...requests]
  return useManyReads(
    reads.map(([key, request]) => {
      const { path, text, revision, at } = request
      const isOfCommits = at !== undefined && text === undefined && revision !== undefined
      const keyOf = isOfCommits ? queryKeys.gitLinesInCommits : queryKeys.gitLinesOnDisk
      const name = JSON.stringify({ ...request, text: text && contentHashKey(text).key })
      return {
        key,
        query: {
          queryKey: keyOf(repoPath!, name),
          queryFn: () => git.findLines(repoPath!, request),
          meta: { files: [path] } satisfies FilesMeta,
        },
      }
    }),
  ).loaded
}
