/*
 * Sends locations to be trusted, leaving out repositories and folders that the query cache doesn't
 * show as untrusted, and then calls `after`. The cache is read when the mutation runs, not while
 * rendering, so the filter works on the lists of that moment.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import type { UntrustedLocation } from '#common/git/error-codes.ts'
import type { FsResourceRecord, RepoRecord } from '#common/repositories/catalog.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { findForks } from './fork-question.tsx'

export type TrustState = 'idle' | 'trusting' | 'failed'

/** Lets Orvane and agents run the code of these repositories and folders, and then goes on with `after`. */
export function useTrustResourceFolders(
  locations: readonly UntrustedLocation[],
  after: () => unknown,
): { trust: () => void; state: TrustState } {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const { mutate, status } = useMutation({
    mutationFn() {
      const lists = {
        repo: queryClient.getQueryData<readonly RepoRecord[]>(queryKeys.repos()),
        folder: queryClient.getQueryData<readonly FsResourceRecord[]>(queryKeys.fsResources()),
      }
      // Without a cached list, each location of the kind is sent. With one, an id must be in it
      // and untrusted: if a is trusted and b is not, then a, b and an unlisted c leave just b.
      // Paths and forks skip this filter.
      const untrusted = (kind: 'repo' | 'folder') =>
        locations.filter(
          (location) =>
            location.kind === kind &&
            (!lists[kind] || lists[kind].some(({ id, trusted }) => id === location.id && !trusted)),
        )
      const paths = locations.filter(({ kind }) => kind === 'path')
      return app.trustLocations([...untrusted('repo'), ...untrusted('folder'), ...paths, ...findForks(locations)])
    },
    onSuccess: () => void after(),
  })
  const state = status === 'pending' ? 'trusting' : status === 'error' ? 'failed' : 'idle'
  return {
    trust() {
      // Ignores a second press while the first call is still running; after a failure it may be
      // tried again.
      if (state !== 'trusting') mutate()
    },
    state,
  }
}
