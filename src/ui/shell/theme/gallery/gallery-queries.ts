/*
 * Reads the theme gallery and installs themes from it, through the bridge where the page has one
 * and through the back-end client otherwise.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { rereadUserThemes } from '../list/theme-queries.ts'
import { themesBridge } from '../list/themes-bridge.ts'

export function useThemeGallery(enabled: boolean) {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.themeGallery(),
    // The client is asked only when there is no bridge. A promise from the bridge is not nullish
    // even if it rejects, so its failure becomes the query's error.
    queryFn: () => themesBridge()?.gallery() ?? app.getThemeGallery(),
    enabled,
    retry: false,
    staleTime: 0,
    gcTime: 10_000,
    refetchOnWindowFocus: false,
  })
}

export function useInstallGalleryTheme() {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    async mutationFn({ slug, replace }: { slug: string; replace?: boolean | undefined }) {
      const options = replace === undefined ? undefined : { replace }
      const result = await (themesBridge()?.installGallery(slug, options) ?? app.installGalleryTheme(slug, options))
      // Awaited so that the mutation stays pending until the reread settles. Any other status
      // skips it and goes to the caller as the result.
      if (result.status === 'installed') await rereadUserThemes(queryClient)
      return result
    },
  })
}
