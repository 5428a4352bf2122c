/*
 * Builds the root route, whose component wraps each page in the providers and gates it depends on.
 * The values come from the router's context and are handed down through React contexts, so the
 * nesting is the order of dependence: what stands further in may use what stands further out.
 * Slots are mounted at two places, inside the connection and access gates or beside them, by the
 * `gates` that each one declares.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { createRootRouteWithContext, useRouter } from '@tanstack/react-router'
import { HotkeysProvider } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { OutsideAppsContext } from '#ui/foundation/outside-apps.ts'
import { contextOf, type PageContext } from '#ui/foundation/routes/page-context.ts'
import { PageDirectoryContext } from '#ui/foundation/routes/page-directory.ts'
import { LocaleProvider } from '#ui/foundation/settings/locale.tsx'
import { SlotsContext } from '#ui/foundation/slots/slots.ts'
import { BuildMismatchGate } from '#ui/foundation/start/build-mismatch.tsx'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { SlotHosts, SlotProviders } from './frame/slot-hosts.tsx'
import { PlaceCrashBoundary, WindowFrame } from './frame/window-frame.tsx'
import { AccessGate } from './gate/access-gate.tsx'
import { ConnectionGate } from './gate/connection-gate.tsx'
import { ThemeProvider } from './theme/apply/theme-provider.tsx'
import { ToastHost } from './toasts/toast-host.tsx'

/**
 * The import stands in a function, so loading this module doesn't by itself load the screen.
 */
const BuildMismatchScreen = trackLazyResidency(() => import('./gate/build-mismatch-screen.tsx'), 'BuildMismatchScreen')

/** The parent of every page's route. */
export const createPageRootRoute = () => createRootRouteWithContext<PageContext>()({ component: RootLayout })

/** Around every page, from outside in. Nothing is added here: providers and hosts are files of their own (`slots.ts`). */
function RootLayout() {
  // Read from the router because this component is what provides the contexts; hooks that read
  // them, such as `useBackendClient`, get these values only further down.
  const { client, queryClient, appVersion, outsideApps, pages, slots } = contextOf(useRouter())
  return (
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <PageDirectoryContext value={pages}>
          <SlotsContext value={slots}>
            <OutsideAppsContext value={outsideApps}>
              <LocaleProvider>
                <BuildMismatchGate appVersion={appVersion} Screen={BuildMismatchScreen}>
                  <PlaceCrashBoundary>
                    <WindowContents />
                  </PlaceCrashBoundary>
                </BuildMismatchGate>
              </LocaleProvider>
            </OutsideAppsContext>
          </SlotsContext>
        </PageDirectoryContext>
      </BackendClientProvider>
    </QueryClientProvider>
  )
}

/**
 * The theme, hotkeys and tooltips lie outside the gates, so hosts and toasts beside the gates have
 * them too. Slot providers lie within both gates: a host with `gates: 'outside'` can't rely on
 * what they provide, while one with `gates: 'inside'`, such as the credential watch, mounts only
 * where both gates draw their children.
 */
function WindowContents() {
  return (
    <ThemeProvider>
      <HotkeysProvider>
        <TooltipProvider>
          <ConnectionGate>
            <AccessGate>
              <SlotProviders>
                <WindowFrame />
                <SlotHosts gates="inside" />
              </SlotProviders>
            </AccessGate>
          </ConnectionGate>
          {/* A window that can't connect must still be able to ask and to tell. */}
          <SlotHosts gates="outside" />
          <ToastHost />
        </TooltipProvider>
      </HotkeysProvider>
    </ThemeProvider>
  )
}
