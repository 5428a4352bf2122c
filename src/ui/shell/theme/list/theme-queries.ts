/*
 * Describes how the theme list, the capabilities and the bound host's themes are fetched and
 * cached, and installs a host's theme here. Calls go to the desktop bridge where the window has
 * one; the plain list and the capabilities fall back to the back end. An install reads the file
 * from the back end, hands its text to the bridge and then has the list read again.
 */
import { queryOptions, useQuery, type QueryClient } from '@tanstack/react-query'
import type { HostCapabilities } from '#contract/requests/host.ts'
import type { ThemeInstallResult } from '#common/themes/theme-listing.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { hostCapabilitiesQuery } from '#ui/foundation/host/host-capabilities.ts'
import { themesBridge } from './themes-bridge.ts'

type Client = Pick<BackendClient, 'app'>

export const userThemesQuery = (client: Client) =>
  queryOptions({
    queryKey: queryKeys.userThemes(),
    // The fallback depends on the bridge being absent. A `list()` that rejects is still a promise,
    // so its error reaches the query.
    queryFn: () => themesBridge()?.list() ?? client.app.listUserThemes(),
  })

/**
 * `exact` spares queries whose keys merely begin with this one. The promise settles after the
 * active list query has refetched, so a caller can await the new list.
 */
export const rereadUserThemes = (queryClient: QueryClient): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: queryKeys.userThemes(), exact: true })

const themeCapabilitiesQuery = () =>
  queryOptions({
    queryKey: queryKeys.themeCapabilities(),
    queryFn: () => themesBridge()?.capabilities() ?? Promise.reject(new Error('No themes bridge')),
    staleTime: Infinity,
    enabled: themesBridge() !== undefined,
  })

/** The files that this computer installed from a host. */
export const hostOwnedThemesQuery = () =>
  queryOptions({
    queryKey: queryKeys.hostOwnedThemes(),
    queryFn: async () => (await themesBridge()?.hostOwned()) ?? [],
    staleTime: Infinity,
  })

/**
 * The connection is part of the key, so two hosts never share a cached list. The data never goes
 * stale by itself, but it is dropped ten seconds after its last user unmounts. Without retries, a
 * failure shows at once.
 */
export const boundHostThemesQuery = (client: Client, connectionId: string | undefined, enabled: boolean) =>
  queryOptions({
    queryKey: queryKeys.boundHostThemes(connectionId ?? ''),
    queryFn: () => client.app.listUserThemes(),
    enabled: enabled && connectionId !== undefined && themesBridge() !== undefined,
    staleTime: Infinity,
    gcTime: 10_000,
    retry: false,
    refetchOnWindowFocus: false,
  })

/** What the machine can do whose themes folder this window uses. Nothing until that is read. */
export function useThemeCapabilities(): HostCapabilities | undefined {
  const hasBridge = themesBridge() !== undefined
  const ofBridge = useQuery(themeCapabilitiesQuery())
  // Both hooks run on every render, as React requires; `enabled` silences the one that doesn't
  // apply.
  const ofBackend = useQuery({ ...hostCapabilitiesQuery(useBackendClient()), enabled: !hasBridge })
  return (hasBridge ? ofBridge : ofBackend).data
}

export async function installThemeFromHost(
  client: Client,
  queryClient: QueryClient,
  file: string,
  replace?: boolean,
): Promise<ThemeInstallResult> {
  const bridge = themesBridge()
  if (!bridge) throw new Error('This window has no computer to install the theme on')
  const text = await client.app.readUserThemeFile(file)
  const result = await bridge.installFromHost(text, file, { follow: false, ...(replace !== undefined && { replace }) })
  // `unchanged` rereads too, while a result such as `exists` leaves the cached list alone.
  if (result.status === 'installed' || result.status === 'unchanged') await rereadUserThemes(queryClient)
  return result
}
