import { QueryClientProvider, type QueryClient } from '@tanstack/react-query'
import { createRootRouteWithContext, Outlet } from '@tanstack/react-router'
import { BackendClientProvider, type BackendClient } from './client/backend-client.ts'
import { LocaleProvider } from './settings/locale.tsx'

/** What routes get to load with, before a component is there. */
export interface PageContext {
  client: BackendClient
  queryClient: QueryClient
}

/** The parent of every page's route. */
export const rootRoute = createRootRouteWithContext<PageContext>()({ component: RootLayout })

/** Around every page: what components take from their context, and the places of what shows above all pages. */
export function RootLayout() {
  const { client, queryClient } = rootRoute.useRouteContext()
  return (
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <LocaleProvider>
          {/* Further providers go around the outlet. */}
          <Outlet />
          {/* Toasts, dialogs and shortcuts of the whole window stand here, one line each. */}
        </LocaleProvider>
      </BackendClientProvider>
    </QueryClientProvider>
  )
}
