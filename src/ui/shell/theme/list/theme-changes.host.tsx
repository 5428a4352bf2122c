import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useHostThemeSync } from './host-theme-sync.ts'
import { rereadUserThemes } from './theme-queries.ts'
import { findBoundHost, themesBridge } from './themes-bridge.ts'

/** A desktop window hears of this computer's themes from the desktop: its back end may be another machine's. */
function ThemeChangesHost() {
  const queryClient = useQueryClient()
  useEffect(
    () =>
      themesBridge()?.onChanged(() => {
        void rereadUserThemes(queryClient)
        void queryClient.invalidateQueries({ queryKey: queryKeys.hostOwnedThemes() })
      }),
    [queryClient],
  )
  useHostThemeSync(findBoundHost()?.connectionId)
  return null
}

export default {
  windows: ['main', 'overlay', 'launcher'],
  gates: 'outside',
  Component: ThemeChangesHost,
} satisfies HostSlot
