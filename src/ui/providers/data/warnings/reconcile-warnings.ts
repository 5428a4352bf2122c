import type { QueryClient } from '@tanstack/react-query'
import { classifyProviderWarning, type ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { observeProviderWarnings, type ProviderWarnings } from '#ui/foundation/providers/warnings.ts'

/** Single items and lists of other scopes can fail while the person's own are fine. */
const keptSources = ['issues', 'pull-requests', 'point-lookups', 'all-visible-issues']
const failures = new Set(['auth', 'unreachable', 'unexpectedResponse', 'transient', 'rateLimit'])

/** A read has reached these providers, so what other reads had warned of them before is over. */
export function reconcileObservedWarnings(
  queryClient: QueryClient,
  warnings: readonly ProviderWarning[],
  providerIds: readonly ProviderId[],
): void {
  const failed = new Set(
    warnings.filter((warning) => failures.has(classifyProviderWarning(warning))).map(({ providerId }) => providerId),
  )
  const reached = new Set(providerIds.filter((id) => !failed.has(id)))
  const known = queryClient.getQueryData<ProviderWarnings>(queryKeys.providerWarnings())
  for (const { source, warnings: before } of known?.sources ?? []) {
    if (keptSources.includes(source)) continue
    const left = (before as ProviderWarning[]).filter(({ providerId }) => !reached.has(providerId))
    if (left.length < before.length) observeProviderWarnings(queryClient, { source, warnings: left })
  }
}
