import { QueryClientProvider, type QueryClient } from '@tanstack/react-query'
import { createRootRouteWithContext, Outlet } from '@tanstack/react-router'
import { HotkeysProvider } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { ThemeProvider } from '#ui/shell/theme/apply/theme-provider.tsx'
import { ToastHost } from '#ui/shell/toasts/toast-host.tsx'
import { BackendClientProvider, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { OutsideAppsContext, type OutsideApps } from '#ui/foundation/outside-apps.ts'
import { LocaleProvider } from '#ui/foundation/settings/locale.tsx'
import { BuildMismatchGate } from '#ui/foundation/start/build-mismatch.tsx'
import { ConnectionGate } from '#ui/foundation/start/connection-gate.tsx'

/** What routes get to load with, before a component is there. */
export interface PageContext {
  client: BackendClient
  queryClient: QueryClient
  /** Of the application that the pages belong to. */
  appVersion: string
  outsideApps: OutsideApps | null
}

/** The parent of every page's route. */
export const rootRoute = createRootRouteWithContext<PageContext>()({ component: RootLayout })

/** Around every page: what components take from their context, and the places of what shows above all pages. */
export function RootLayout() {
  const { client, queryClient, appVersion, outsideApps } = rootRoute.useRouteContext()
  return (
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <LocaleProvider>
          <BuildMismatchGate appVersion={appVersion}>
            {/* Further providers go around this line. */}
            <ThemeProvider>
              <HotkeysProvider>
                <TooltipProvider>
                  <ConnectionGate>
                    <OutsideAppsContext value={outsideApps}>
                      <Outlet />
                    </OutsideAppsContext>
                  </ConnectionGate>
                  {/* Toasts, dialogs and shortcuts of the whole window stand here, one line each. */}
                  <ToastHost />
                </TooltipProvider>
              </HotkeysProvider>
            </ThemeProvider>
          </BuildMismatchGate>
        </LocaleProvider>
      </BackendClientProvider>
    </QueryClientProvider>
  )
}
