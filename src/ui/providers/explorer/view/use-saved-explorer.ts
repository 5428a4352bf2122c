import { recordOf } from '#common/json/read.ts'
import { isSelfHostedProvider } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { useAppSetting, useChangeSharedSetting } from '#ui/foundation/settings/app-settings.ts'
import { savedScopeKey, savedScopesSetting } from '#ui/providers/data/connections/saved-scopes.ts'

/** Installations that are searched together share a record, which goes with the last of them. */
function keyOf({ connections, id }: ProviderSummary): string {
  const [first, ...others] = new Set(connections.map(({ installation }) => installation))
  return savedScopeKey(id, isSelfHostedProvider(id) && others.length === 0 ? first : undefined)
}

/** What somebody looked through last at a provider, of one kind. */
export function useSavedExplorer(provider: ProviderSummary | undefined, kind: 'issue' | 'pr') {
  const { loaded, value } = useAppSetting(savedScopesSetting)
  const { mutate } = useChangeSharedSetting()
  const key = provider ? keyOf(provider) : ''
  return {
    loaded,
    stored: recordOf(recordOf(value)?.[key])?.[kind],
    save: (record: unknown) =>
      mutate({
        key: savedScopesSetting,
        change(stored) {
          const saved = recordOf(stored) ?? {}
          return { ...saved, [key]: { ...recordOf(saved[key]), [kind]: record } }
        },
      }),
  }
}
