import { QueryObserver, type QueryClient } from '@tanstack/react-query'
import { onQuerySuccess } from '#ui/foundation/cache/on-query-success.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { ProviderWarnings } from '#ui/foundation/providers/warnings.ts'

/** What tells a person that a host can't be read. */
export interface ProviderWarningsDisplay {
  show: (warnings: ProviderWarnings) => void
}

/** Events only amend these, so they must stay while nothing shows them. */
const keptKeys = [queryKeys.providerWarnings(), queryKeys.providerReadFaults(), queryKeys.todoReadHealth()]

export function followProviderWarnings(queryClient: QueryClient, display: ProviderWarningsDisplay): () => void {
  for (const queryKey of keptKeys) {
    queryClient.setQueryDefaults(queryKey, { gcTime: Infinity })
    const query = queryClient.getQueryCache().find({ queryKey })
    if (!query) continue
    // Only an observer takes back a removal that is scheduled already.
    const options = { ...query.options, queryKey, gcTime: Infinity, enabled: false }
    new QueryObserver(queryClient, options).subscribe(() => {})()
  }
  const show = () => {
    const warnings = queryClient.getQueryData<ProviderWarnings>(queryKeys.providerWarnings())
    if (Array.isArray(warnings?.sources)) display.show(warnings)
  }
  show()
  return onQuerySuccess(queryClient, queryKeys.providerWarnings(), show)
}
