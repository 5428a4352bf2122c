import { recordOf } from '#common/json/read.ts'
import { connectionKey } from '#common/providers/addresses/base-urls.ts'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { providerReadConnections } from '#ui/foundation/providers/connections.ts'

/** What the person looked through last at each provider, by `savedScopeKey`. */
export const savedScopesSetting = 'provider.savedScopes'

/** One for each installation of a self-hosted provider. */
export const savedScopeKey = (providerId: ProviderId, installation?: string): string =>
  installation === undefined ? providerId : connectionKey(providerId, installation)

/** A provider, or one of its installations, whose saved scope has lost its connection. */
export interface ScopeCleanup {
  providerId: ProviderId
  installation?: string
}

/** To be chosen before the connection goes: afterwards the list doesn't tell any more what it read. */
export function cleanupOfDisconnect(
  providers: readonly ProviderSummary[] | undefined,
  target: { providerId: ProviderId; tokenId?: string | undefined },
): ScopeCleanup | undefined {
  const { providerId, tokenId } = target
  if (tokenId === undefined) return { providerId }
  const provider = providers?.find(({ id }) => id === providerId)
  if (!provider) return undefined
  const readConnections = providerReadConnections(provider)
  if (readConnections.length > 0 && !readConnections.some((each) => each.tokenId === tokenId)) return undefined
  if (!isSelfHostedProvider(providerId)) return { providerId }
  const installation = provider.connections.find((each) => each.tokenId === tokenId)?.installation
  return installation === undefined ? undefined : { providerId, installation }
}

/** `stored` as it is to be once the scope has gone: itself when it holds none. */
export function withoutSavedScope(stored: unknown, { providerId, installation }: ScopeCleanup): unknown {
  const saved = recordOf(stored) ?? {}
  const isOfTarget = (key: string) =>
    installation === undefined
      ? key === providerId || key.startsWith(`${providerId}|`)
      : key === savedScopeKey(providerId, installation)
  const kept = Object.entries(saved).filter(([key]) => !isOfTarget(key))
  return kept.length === Object.keys(saved).length ? stored : Object.fromEntries(kept)
}
