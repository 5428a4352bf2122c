import {
  createMemoryHistory,
  createRootRouteWithContext,
  createRoute,
  createRouter,
  Navigate,
  Outlet,
  RouterProvider,
  useRouter,
  type AnyRouter,
} from '@tanstack/react-router'
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { contextOf, type PageContext } from '#ui/foundation/routes/page-context.ts'
import type { SettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { buildSettingsPageRoutes } from '#ui/shell/routes/settings-routes.tsx'
import { SettingsSurfaceContext, type SettingsPresentation } from './surface.ts'

/** What leaving the settings does. */
export interface SettingsExits {
  leave?: () => void
  /** A link led to a place outside of the settings. */
  goTo: (href: string) => void
  /** Hears of each place within them. */
  follow: (place: SettingsPlace, replace: boolean) => void
}

interface SettingsOverlayProps {
  presentation?: SettingsPresentation
  openAt: SettingsPlace
  exits: SettingsExits
  onFirstContent?: () => void
}

/** The settings with a router of their own, so that the window's page beneath doesn't change. */
export function SettingsOverlay({ presentation = 'overlay', openAt, exits, onFirstContent }: SettingsOverlayProps) {
  const context = contextOf(useRouter())
  const goTo = useEffectEvent(exits.goTo)
  const [router] = useState(() => createOverlayRouter(context, openAt, (href) => goTo(href)))

  const follow = useEffectEvent(exits.follow)
  /** Where the window was last told that the settings are, or told them to go. */
  const agreed = useRef(openAt.href)
  useEffect(() => {
    let isReplacing = false
    const stopHearing = router.history.subscribe(
      ({ action }: { action: { type: string } }) => void (isReplacing = action.type !== 'PUSH'),
    )
    const stopFollowing = router.subscribe('onResolved', ({ toLocation: { href, state } }) => {
      if (href === agreed.current) return
      agreed.current = href
      follow({ href, state }, isReplacing)
    })
    return () => {
      stopHearing()
      stopFollowing()
    }
  }, [router])

  // The window's history may go to another place of the settings.
  const goBackTo = useEffectEvent((href: string) => {
    if (href === agreed.current) return
    agreed.current = href
    void router.navigate({ href, replace: true, state: openAt.state } as never)
  })
  useEffect(() => goBackTo(openAt.href), [openAt.href])

  const { leave } = exits
  const surface = useMemo(() => ({ presentation, onFirstContent, leave }), [presentation, onFirstContent, leave])
  return (
    <SettingsSurfaceContext value={surface}>
      <RouterProvider router={router} />
    </SettingsSurfaceContext>
  )
}

function createOverlayRouter(
  context: PageContext,
  { href, state }: SettingsPlace,
  goTo: (href: string) => void,
): AnyRouter {
  const history = createMemoryHistory({ initialEntries: [href] })
  history.replace(href, state)
  // A link that is copied, or opened in a window of its own, leads to the same place there.
  history.createHref = (path) => `${location.pathname}${location.search}#${path}`

  const root = createRootRouteWithContext<PageContext>()({ component: Outlet })
  const getParentRoute = () => root
  const leaveTo = ({ location }: { location: { href: string } }) => goTo(location.href)
  const routeTree = root.addChildren([
    buildSettingsPageRoutes(root, context.pages),
    createRoute({ getParentRoute, path: '/', beforeLoad: leaveTo }),
    createRoute({ getParentRoute, path: '$', beforeLoad: leaveTo }),
  ])
  return createRouter({
    routeTree,
    context,
    history,
    // The layout has a boundary around each page, and the window one around all of it.
    disableGlobalCatchBoundary: true,
    defaultNotFoundComponent: () => <Navigate to={'/settings' as string} replace />,
  } as never)
}
