/*
 * Fills a window with the settings and mirrors each place visited in the `route` search parameter;
 * no `leave` is passed, so the layout shows no close button.
 */
import { useRouter, useSearch } from '@tanstack/react-router'
import { windowKindOfHash } from '#ui/foundation/routes/window-kind.ts'
import { SettingsOverlay } from './settings-overlay.tsx'

/** A window that shows only the settings. Its address says where they open. */
export default function SettingsWindowPage() {
  const router = useRouter()
  const { route = '/settings' }: { route?: string } = useSearch({ strict: false })
  // A route of any other window kind falls back to the start of the settings.
  const href = windowKindOfHash(route) === 'settings' ? route : '/settings'
  return (
    <SettingsOverlay
      presentation="window"
      openAt={{ href, state: {} as never }}
      exits={{
        goTo: (next) => void router.navigate({ href: next }),
        // Replacing keeps visited pages from piling up in the window's history.
        follow: (place) =>
          void router.navigate({ to: '/settings-window', search: { route: place.href }, replace: true }),
      }}
    />
  )
}
