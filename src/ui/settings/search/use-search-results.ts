/*
 * Turns the query into results in two memoised steps: the searchable entries are built again only
 * when the translator, the pages or the agents change, so typing only repeats the search over
 * them.
 */
import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { settingsEntriesForChannel } from '#ui/foundation/settings/settings-entries.ts'
import {
  listSearchEntries,
  searchSettings,
  settingDeepLinkResult,
  type SettingsSearchResult,
} from './search-settings.ts'

/** What fits the query, which may also be the id of a setting. */
export function useSearchResults(query: string): SettingsSearchResult[] {
  const t = useTranslation()
  const { settings } = usePages()
  const { data: adapters } = useQuery(agentsQuery(useBackendClient()))
  const { sources, entries } = useMemo(() => {
    // Until the agents are read, the list counts as empty, and the entries are built again once
    // they arrive.
    const known = adapters ?? []
    const sources = { t, pages: settings.listPages(), adapters: known, entries: settingsEntriesForChannel(known) }
    return { sources, entries: listSearchEntries(sources) }
  }, [t, settings, adapters])
  return useMemo(() => {
    // Only a text with a dot is tried as a setting's id; if that finds nothing, it is searched
    // like any other.
    const named = query.includes('.') ? settingDeepLinkResult(sources, query) : []
    return named.length > 0 ? named : searchSettings(entries, query)
  }, [query, sources, entries])
}
