import { useRouter, useRouterState, type AnyRouter } from '@tanstack/react-router'
import { closeLauncher, readLauncherState } from '#ui/foundation/launcher/launcher-state.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { settingsPageIds } from '#ui/foundation/routes/page-names.ts'
import { findSettingsPlace, leaveSettingsPlace, openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { windowKindOfHash } from '#ui/foundation/routes/window-kind.ts'

const isInSettings = (path: string) => windowKindOfHash(path) === 'settings'

/** Where each window was last outside the settings, however it got into them. */
const placesBefore = new WeakMap<AnyRouter, string>()

export function followPlaceBeforeSettings(router: AnyRouter): () => void {
  const note = ({ href }: { href: string }) => isInSettings(href) || placesBefore.set(router, href)
  note(router.latestLocation)
  return router.subscribe('onResolved', ({ toLocation }) => note(toLocation))
}

/** Opens the settings pages, or leaves them for the place that was shown before. */
export function useSettingsToggle() {
  const router = useRouter()
  const pages = usePages()
  const isPage = useRouterState({ select: ({ location }) => isInSettings(location.pathname) })
  const isOverPage = useRouterState({ select: ({ location }) => findSettingsPlace(location) !== undefined })
  return {
    isAvailable: settingsPageIds.some((id) => pages.has(`settings-${id}`)),
    isShown: isPage || isOverPage,
    toggle: () => {
      // Under the launcher, nobody sees that they are open already.
      if ((isOverPage || isPage) && readLauncherState().launcherOpen) closeLauncher()
      else if (isOverPage) leaveSettingsPlace(router)
      else if (isPage) void router.navigate({ href: placesBefore.get(router) ?? '/dashboard' })
      else void openSettingsPlace(router, { href: '/settings' })
    },
  }
}
