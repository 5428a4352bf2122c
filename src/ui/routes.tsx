import { createHashHistory, createRoute, createRouter } from '@tanstack/react-router'
import { rootRoute, type PageContext } from './foundation/root-layout.tsx'
import { BootFallback } from './foundation/start/boot-fallback.tsx'
import { Welcome } from './welcome.tsx'

/** Every page of the interface stands here; its address follows the `#`. */
const routeTree = rootRoute.addChildren([
  createRoute({ getParentRoute: () => rootRoute, path: '/', component: Welcome }),
])

export const createPageRouter = (context: PageContext) =>
  createRouter({ routeTree, context, history: createHashHistory(), defaultPendingComponent: BootFallback })

declare module '@tanstack/react-router' {
  interface Register {
    router: ReturnType<typeof createPageRouter>
  }
}
