import { useQueryClient, type Query } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { queryKeysForGitScope } from './git-scopes.ts'

/** Reads again whatever is shown of a checkout: of changes on a network folder, for one, nobody may have told. */
export function useReadCheckoutAgain(): (repoPath: string) => void {
  const queryClient = useQueryClient()
  return (repoPath) => {
    const isFile = ({ queryKey }: Query) => queryKeys.fileView.match(queryKey)
    const reads = [{ predicate: isFile }, ...queryKeysForGitScope(repoPath, 'all').map((queryKey) => ({ queryKey }))]
    for (const read of reads) void queryClient.invalidateQueries(read, { cancelRefetch: false })
  }
}
