import { useQuery } from '@tanstack/react-query'
import type { FileLocation } from '#contract/requests/directories.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** Only what git doesn't ignore has changes. */
export const hasChanges = (location: FileLocation | null | undefined): location is FileLocation =>
  location?.container?.kind === 'worktree' && !location.container.ignored

/** Where a file or folder lies, and whether it can be shown among the changes of its worktree. */
export function useLocateFile(path: string | undefined) {
  const { app } = useBackendClient()
  const { data, error, refetch } = useQuery({
    queryKey: queryKeys.fileLocation(path ?? ''),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).locateFile(path ?? ''),
    enabled: path !== undefined,
  })
  return { location: data, canShowChanges: hasChanges(data), error, retry: () => void refetch() }
}
