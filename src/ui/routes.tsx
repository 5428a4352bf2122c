import { createHashHistory, createRoute, createRouter } from '@tanstack/react-router'
import { rootRoute, type PageContext } from './shell/root-layout.tsx'
import { BootFallback } from './foundation/start/boot-fallback.tsx'
import { NewSessionPage } from './start/new-session-page.tsx'
import { SessionPage } from './start/session-page.tsx'
import { StartLayout } from './start/start-layout.tsx'

const startRoute = createRoute({ getParentRoute: () => rootRoute, id: 'start', component: StartLayout })

/** Every page of the interface stands here; its address follows the `#`. */
const routeTree = rootRoute.addChildren([
  startRoute.addChildren([
    createRoute({ getParentRoute: () => startRoute, path: '/', component: NewSessionPage }),
    createRoute({ getParentRoute: () => startRoute, path: '/session/$sessionId', component: SessionPage }),
  ]),
])

export const createPageRouter = (context: PageContext) =>
  createRouter({ routeTree, context, history: createHashHistory(), defaultPendingComponent: BootFallback })

declare module '@tanstack/react-router' {
  interface Register {
    router: ReturnType<typeof createPageRouter>
  }
}
