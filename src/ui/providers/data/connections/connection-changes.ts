/*
 * Holds the mutations that change a provider's connections, and the one that retries failed pull
 * requests. Those that change connections share a mutation key, and on success they pass the back
 * end's drop token to one common step, which forgets a saved scope where asked, invalidates the
 * lists and reads the providers again. Some await that step and so stay pending until the
 * providers are read; others let it run on.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { MoveRequest, RegistrationRequest } from '#common/providers/registration.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { isMethodNotOffered } from '#ui/foundation/client/errors.ts'
import { useChangeSharedSetting } from '#ui/foundation/settings/app-settings.ts'
import { dropAllVisibleBefore } from '../issues/all-visible-issues.ts'
import { invalidateProviderLists } from '../lists/invalidate-lists.ts'
import { removePersistedRows } from '../stored/persisted-lists.ts'
import { providerMutationKey } from './mutation-key.ts'
import { cleanupOfDisconnect, savedScopesSetting, withoutSavedScope, type ScopeCleanup } from './saved-scopes.ts'

interface ConnectionOfProvider {
  providerId: ProviderId
  tokenId: string
}

/** Brings the page in line with a changed connection. It settles once the list of providers has been read again. */
function useAfterConnectionChange() {
  const queryClient = useQueryClient()
  const { mutate: changeSetting } = useChangeSharedSetting()
  return async (allVisibleDropToken: unknown, cleanup?: ScopeCleanup) => {
    // Started first but awaited last, so the steps between don't wait for the network.
    const providers = queryClient.invalidateQueries({ queryKey: queryKeys.providers() })
    // The change is applied to the stored value, not to a copy from this render, so scopes that
    // another window has saved meanwhile stay.
    if (cleanup) changeSetting({ key: savedScopesSetting, change: (stored) => withoutSavedScope(stored, cleanup) })
    invalidateProviderLists(queryClient)
    dropAllVisibleBefore(queryClient, allVisibleDropToken)
    await providers
  }
}

/** Chooses the connection that stands for the provider. @uncalled */
export function useSetPrimaryConnection() {
  const { provider } = useBackendClient()
  const afterChange = useAfterConnectionChange()
  return useMutation({
    mutationKey: providerMutationKey,
    mutationFn: ({ providerId, tokenId }: ConnectionOfProvider) => provider.setPrimaryConnection(providerId, tokenId),
    onSuccess({ allVisibleDropToken }, { providerId }) {
      // Self-hosted providers keep their saved scopes here. As the step isn't awaited, the
      // mutation settles before the providers have been read again.
      void afterChange(allVisibleDropToken, isSelfHostedProvider(providerId) ? undefined : { providerId })
    },
  })
}

/** Chooses the connection that reads for the provider; null goes back to the primary one. */
export function useSetReadConnection() {
  const { provider } = useBackendClient()
  const afterChange = useAfterConnectionChange()
  return useMutation({
    mutationKey: providerMutationKey,
    mutationFn: ({ providerId, tokenId }: { providerId: ProviderId; tokenId: string | null }) =>
      provider.setReadConnection(providerId, tokenId),
    onSuccess({ allVisibleDropToken }, { providerId }) {
      void afterChange(allVisibleDropToken, { providerId })
    },
  })
}

/** Ends a connection, or with a provider's id alone its only one. */
export function useDisconnectProvider() {
  const { provider } = useBackendClient()
  const queryClient = useQueryClient()
  const afterChange = useAfterConnectionChange()
  return useMutation({
    mutationKey: providerMutationKey,
    mutationFn: (target: ProviderId | ConnectionOfProvider) =>
      typeof target === 'string'
        ? provider.disconnect(target)
        : provider.disconnectConnection(target.providerId, target.tokenId),
    // The cleanup is worked out before the request, while the cached list still holds the
    // connection. Afterwards the list may have been read without it, and its installation would be
    // unknown.
    onMutate(target) {
      const wanted = typeof target === 'string' ? { providerId: target } : target
      const cleanup = cleanupOfDisconnect(
        queryClient.getQueryData<readonly ProviderSummary[]>(queryKeys.providers()),
        wanted,
      )
      return { providerId: wanted.providerId, cleanup }
    },
    async onSuccess({ allVisibleDropToken }, _target, { providerId, cleanup }) {
      const origin = cleanup?.installation && URL.parse(cleanup.installation)?.origin
      if (cleanup) removePersistedRows(providerId, origin || undefined)
      // Awaited, so the mutation counts as running until the providers are read, and controls that
      // watch the shared key rest until then.
      await afterChange(allVisibleDropToken, cleanup)
    },
  })
}

/** Moves a connection between the account cloud and this device. @uncalled */
export function useMoveSelfHostedConnection() {
  const { provider } = useBackendClient()
  const afterChange = useAfterConnectionChange()
  return useMutation({
    mutationKey: providerMutationKey,
    mutationFn: (request: MoveRequest) => provider.moveSelfHostedConnection(request),
    onSuccess(answer) {
      // An answer that isn't ok can still carry a drop token, and then the page is brought in line
      // as after a success. Without a cleanup, saved scopes stay.
      if (answer.ok || answer.allVisibleDropToken !== undefined) void afterChange(answer.allVisibleDropToken)
    },
  })
}

/** Connects a provider with a personal token. */
export function useRegisterConnection() {
  const { provider } = useBackendClient()
  const afterChange = useAfterConnectionChange()
  return useMutation({
    mutationKey: providerMutationKey,
    mutationFn: (request: RegistrationRequest) => provider.registerSelfHosted(request),
    async onSuccess(answer) {
      // Unlike a move, this is awaited: the registration settles only after the list of providers
      // has been read again.
      if (answer.ok || answer.allVisibleDropToken !== undefined) await afterChange(answer.allVisibleDropToken)
    },
  })
}

/** Asks again for the pull requests that could not be read. */
export function useRetryFailedPullRequests() {
  const { provider } = useBackendClient()
  const queryClient = useQueryClient()
  const queryKey = queryKeys.allPullRequests()
  // `exact` spares the queries whose keys merely begin with this one.
  const readAgain = () => void queryClient.invalidateQueries({ queryKey, exact: true })
  return useMutation({
    mutationFn: () =>
      provider.retryFailedPullRequests().catch((err: unknown) => {
        // A back end without this method counts as a success, so the list is still read again in
        // the ordinary way.
        if (!isMethodNotOffered(err)) throw err
      }),
    onSuccess: readAgain,
    onError() {
      // When the retry fails, reading again is worth it only for a list that is itself in error;
      // one that was read stays as it is.
      if (queryClient.getQueryState(queryKey)?.status === 'error') readAgain()
    },
  })
}
