/*
 * Describes how single issues, pull requests, images and comments are read through the backend
 * client and how long each answer counts as fresh. Each read passes on the abort signal of its
 * query, so a cancelled query can stop its request. Comments need more than the cache key gives
 * them: two effects read them again, one on a signal from the caller and one when the issue's
 * update time moves.
 */
import { queryOptions, skipToken, useQuery } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
import type { IssueCommentsAnswer, ProviderImageRequest } from '#common/providers/item-texts.ts'
import type { IssueLookup, PullRequestLookup } from '#common/providers/read-requests.ts'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { isMethodNotOffered } from '#ui/foundation/client/errors.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { staleTimes } from '#ui/work/hosts/stale-times.ts'

type ProviderClient = Pick<BackendClient, 'provider'>

/** Null when there is no such issue. */
export const providerIssueQuery = ({ provider }: ProviderClient, lookup: IssueLookup) =>
  queryOptions({
    queryKey: queryKeys.providerIssue(lookup),
    queryFn: ({ signal }) => withAbortSignal(provider, { signal }).getIssue(lookup),
    staleTime: staleTimes.issues,
  })

/** Null when there is no such pull request. */
export const providerPullRequestQuery = ({ provider }: ProviderClient, lookup: PullRequestLookup) =>
  queryOptions<ProviderPullRequestRow | null>({
    queryKey: queryKeys.providerPullRequest(lookup),
    queryFn: ({ signal }) => withAbortSignal(provider, { signal }).getPullRequest(lookup),
    staleTime: staleTimes.pullRequests,
  })

/** An image in the text of an item, as a data address. Null when nobody may see it, or it is gone. */
export function useProviderImage(reference: ProviderImageRequest | undefined) {
  const { provider } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.providerImage(reference),
    queryFn: reference
      ? async ({ signal }) => {
          // A null image passes through `&&` unchanged and is stored as null, which the stale time
          // below tells apart from a found image.
          const image = await withAbortSignal(provider, { signal }).getProviderImage(reference)
          return image && `data:${image.mimeType};base64,${image.data}`
        }
      : skipToken,
    staleTime: ({ state }) => (state.data === null ? staleTimes.missingImage : staleTimes.image),
    retry: false,
  })
}

const unsupported: IssueCommentsAnswer = { status: 'unavailable', reason: 'unsupported' }

/** What people have said below an issue. A new `refreshSignal` reads it again, and so does a change of the issue. */
export function useIssueComments({ providerId, issue }: ProviderIssueRow, refreshSignal?: unknown) {
  const { provider } = useBackendClient()
  // The missing node id becomes null so that the cache key has the same shape for each provider.
  const { githubIssueNodeId = null, updatedAt, url: issueUrl } = issue
  const enabled = useEnabledWithAccess()
  const query = useQuery({
    queryKey: queryKeys.issueComments(providerId, issueUrl, githubIssueNodeId),
    queryFn: ({ signal }): Promise<IssueCommentsAnswer> =>
      withAbortSignal(provider, { signal })
        .getIssueComments({ providerId, issueUrl, ...(providerId === 'github' && { githubIssueNodeId }) })
        .catch((err: unknown) => {
          // A backend without this method gives an ordinary answer, so callers see `unavailable`
          // as data. Any other error is thrown on and becomes the query's error.
          if (isMethodNotOffered(err)) return unsupported
          throw err
        }),
    enabled,
    staleTime: staleTimes.issues,
    refetchOnWindowFocus: false,
    retry: false,
  })
  const { refetch } = query
  // A truthy signal also counts on mount and when access arrives. With `cancelRefetch: false` the
  // call joins a read that is already running instead of starting it over.
  useEffect(() => {
    if (enabled && refreshSignal) void refetch({ cancelRefetch: false })
  }, [enabled, refreshSignal, refetch])
  // Starts with the time seen at mount, since the query's own first read covers that state.
  const readFor = useRef(updatedAt)
  useEffect(() => {
    // While disabled, the ref is left as it is, so a change that came in meanwhile is still
    // noticed once reading is allowed.
    if (!enabled || readFor.current === updatedAt) return
    readFor.current = updatedAt
    void refetch({ cancelRefetch: false })
  }, [enabled, updatedAt, refetch])
  return query
}
