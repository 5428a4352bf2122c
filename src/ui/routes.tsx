import { createRoute, createRouter, Navigate, redirect, type RouterHistory } from '@tanstack/react-router'
import type { JsonRecord } from '#common/json/read.ts'
import { createPageHistory } from './foundation/routes/page-history.ts'
import type { PageContext } from './foundation/routes/page-context.ts'
import type { PageName } from './foundation/routes/page-names.ts'
import { pickTexts, readTaskPageSearch } from './foundation/routes/page-searches.ts'
import { followPlaces } from './foundation/routes/to-place.ts'
import { BootFallback } from './foundation/start/boot-fallback.tsx'
import { PagePending } from './shell/frame/page-pending.tsx'
import { createPageRootRoute } from './shell/root-layout.tsx'
import { buildSettingsPageRoutes } from './shell/routes/settings-routes.tsx'

/**
 * Every route of the interface; its address follows the `#`. No page is imported here: `pages.ts` finds them by their
 * file names, and the address of a page that this build lacks leads to the dashboard, or to the other settings.
 */
export function createPageRouter(context: PageContext, history: RouterHistory = createPageHistory()) {
  const { pages } = context
  const root = createPageRootRoute()
  const getParentRoute = () => root
  const toDashboard = (search = '') => redirect({ href: `/dashboard${search}`, replace: true })

  const page = (name: PageName) => {
    const component = pages.find(name)
    return {
      getParentRoute,
      ...(component && { component }),
      pendingComponent: PagePending,
      pendingMinMs: 0,
      beforeLoad() {
        if (!component) throw toDashboard()
      },
    }
  }
  const searchOf =
    <Name extends PageName>(name: Name) =>
    (raw: JsonRecord) =>
      pages.readSearch(name, raw)

  const routeTree = root.addChildren([
    createRoute({
      getParentRoute,
      path: '/',
      beforeLoad() {
        throw toDashboard()
      },
    }),
    // The frame keeps the dashboard alive beside the other pages, so its routes draw nothing.
    createRoute({ getParentRoute, path: '/dashboard', validateSearch: searchOf('dashboard') }),
    createRoute({ getParentRoute, path: '/agent-graph' }),
    createRoute({ ...page('get-started'), path: '/get-started', validateSearch: searchOf('get-started') }),
    createRoute({ ...page('task-detail'), path: '/task-detail/$taskId', validateSearch: readTaskPageSearch }),
    createRoute({ ...page('changes'), path: '/changes/$taskId', validateSearch: searchOf('changes') }),
    createRoute({
      ...page('settings-window'),
      path: '/settings-window',
      validateSearch: (raw: JsonRecord) => pickTexts(raw, 'route'),
    }),
    createRoute({ ...page('file-window'), path: '/file-window', validateSearch: searchOf('file-window') }),
    buildSettingsPageRoutes(root, pages),
    // Windows of earlier versions remember such addresses.
    createRoute({
      getParentRoute,
      path: '/session/$sessionId',
      beforeLoad({ params }) {
        throw toDashboard(`?session=${encodeURIComponent(params.sessionId)}`)
      },
    }),
  ])

  const router = createRouter({
    routeTree,
    context,
    history,
    defaultPendingComponent: BootFallback,
    defaultNotFoundComponent: () => <Navigate to="/dashboard" replace />,
  })
  followPlaces(router)
  return router
}

declare module '@tanstack/react-router' {
  interface Register {
    router: ReturnType<typeof createPageRouter>
  }
}
