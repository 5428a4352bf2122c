import type { QueryClient } from '@tanstack/react-query'
import type { Diff } from '#common/git/diffs.ts'
import type { SeenFile, SeenFiles } from '#common/git/seen-files.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'

/** What the page shows of the working files, for whoever agrees to something now. Undefined before git's status is read. */
export function readSeenFiles(queryClient: QueryClient, repoPath: string): SeenFiles | undefined {
  const status = queryClient.getQueryData<StatusAnswer>(queryKeys.gitStatus(repoPath))
  if (!status) return undefined
  // What is on no screen may be old.
  const shown = [queryKeys.gitDiffWorking(repoPath), queryKeys.gitDiffBaseRoot(repoPath)].flatMap((queryKey) =>
    queryClient.getQueryCache().findAll({ queryKey, type: 'active' }),
  )
  const files = shown.flatMap(({ state }) => {
    const { files: diffs = [] } = (state.data as Partial<Diff> | undefined) ?? {}
    return diffs.flatMap(({ path, id }): SeenFile[] => (id ? [{ path, working: id }] : []))
  })
  return { at: status.readAt, files }
}
