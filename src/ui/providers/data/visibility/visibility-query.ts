/*
 * Reads and changes what the person hides, with one cached snapshot as the common ground. Fetched
 * answers, answers to changes and events all pass `mergeProviderVisibility`, so that a late one
 * can't undo a newer one. Changes wait for each other and begin from the cached snapshot, which
 * the change before has updated.
 */
import { queryOptions, replaceEqualDeep, useMutation, useQueryClient, type QueryClient } from '@tanstack/react-query'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { VisibilityScope } from '#common/providers/visibility/visibility-scope.ts'
import type { VisibilitySnapshot } from '#common/providers/visibility/visibility-snapshot.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { dropAllVisibleBefore } from '../issues/all-visible-issues.ts'

/** Answers and events overtake each other. Another run of the back end counts from the start again. */
export function mergeProviderVisibility(
  known: VisibilitySnapshot | undefined,
  { instanceId, generation, revision, status, hidden }: VisibilitySnapshot,
): VisibilitySnapshot {
  // Revisions compare only within one instance: with 5 known, 4 is ignored while another 5 is
  // taken. A snapshot from another instance is taken whatever its number.
  const isOlder = known?.instanceId === instanceId && known.revision > revision
  return isOlder ? known : { instanceId, generation, revision, status, hidden }
}

/** What the person hides of each provider. */
export const providerVisibilityQuery = ({ provider }: Pick<BackendClient, 'provider'>) =>
  queryOptions({
    queryKey: queryKeys.providerVisibility(),
    queryFn: ({ signal }) => withAbortSignal(provider, { signal }).getProviderVisibility(),
    // A read that began before a change may end after it, so its answer is merged and not simply
    // stored. `replaceEqualDeep` keeps unchanged parts identical, and `matcherFor` relies on that
    // for `hidden`.
    structuralSharing: (known, next) =>
      replaceEqualDeep(
        known,
        mergeProviderVisibility(known as VisibilitySnapshot | undefined, next as VisibilitySnapshot),
      ),
  })

/** Takes in what a change has answered, or what an event tells. */
export function applyProviderVisibility(queryClient: QueryClient, snapshot: VisibilitySnapshot): void {
  const queryKey = queryKeys.providerVisibility()
  const known = queryClient.getQueryData<VisibilitySnapshot>(queryKey)
  // Nothing tells which of two instances is the newer, so the snapshot is not stored. The running
  // read is stopped first, as it may carry the answer of the earlier run, and then a new one is
  // asked for.
  if (known && known.instanceId !== snapshot.instanceId) {
    void cancelRead(queryClient, queryKey)
    void queryClient.invalidateQueries({ queryKey, exact: true })
    return
  }
  queryClient.setQueryData(queryKey, mergeProviderVisibility(known, snapshot))
}

export const nothingHidden: VisibilityScope = { orgs: [], repos: [], projects: [] }

interface VisibilityChange {
  providerId: ProviderId
  /**
   * Gets the cached object or the shared `nothingHidden`, so it has to return a new scope and
   * leave its argument alone; the unchanged one is sent along as the base.
   */
  change: (hidden: VisibilityScope) => VisibilityScope
}

/** Each change begins with the answer to the one before it. What another device has changed is refused. */
export function useSetProviderVisibility() {
  const t = useTranslation()
  const { provider } = useBackendClient()
  const queryClient = useQueryClient()
  // Mutations with the same scope id run one at a time, and the next starts only after `onSuccess`
  // has put the answer into the cache.
  return useMutation({
    scope: { id: 'provider-visibility' },
    async mutationFn({ providerId, change }: VisibilityChange) {
      // Read when the change's turn comes and not when it was asked for; a cached snapshot is used
      // without a new request.
      const known = await queryClient.ensureQueryData(providerVisibilityQuery({ provider }))
      const { instanceId, generation } = known
      const base = known.hidden[providerId] ?? nothingHidden
      // The base and the snapshot's identity go with the new scope, to tell the back end what the
      // change was built on.
      return provider.setProviderVisibility(providerId, change(base), base, { instanceId, generation })
    },
    onSuccess({ visibility, allVisibleDropToken }) {
      applyProviderVisibility(queryClient, visibility)
      dropAllVisibleBefore(queryClient, allVisibleDropToken)
    },
    // After a failure the cached snapshot may be out of date, so it is read again whatever the
    // error was; only a superseded change gets a message here.
    onError(err) {
      if (errorCodeOf(err) === 'provider_visibility_superseded') {
        toast.error({ id: 'provider-visibility-superseded', title: t('settings.providers.visibility.superseded') })
      }
      void queryClient.invalidateQueries({ queryKey: queryKeys.providerVisibility(), exact: true })
    },
  })
}
