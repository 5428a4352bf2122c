/*
 * Starts the page: diagnostics first, then sign-in parameters and the transport, then the event
 * bridge and the first reads, and last the React root. The route modules load alongside the early
 * steps, and a single client and query cache are handed to everything that follows. Drawing waits
 * for the routes and the bridge, but only for a limited time for the first reads.
 */
import type { QueryClient } from '@tanstack/react-query'
import { RouterProvider } from '@tanstack/react-router'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { toast } from './components/toasts/toast.tsx'
import { pages } from './pages.ts'
import { dashboardPlaces } from './dashboard/page/dashboard-places.ts'
import { createPageQueryClient } from './foundation/cache/query-client.ts'
import type { BackendClient } from './foundation/client/backend-client.ts'
import { redirectToConnectSite } from './foundation/client/connect-site.ts'
import { selectBackendTransport, stampStartCalls } from './foundation/client/select-transport.ts'
import { exchangeUrlAuthParams } from './foundation/client/session-token.ts'
import { captureComponentError } from './foundation/diagnostics/component-errors.ts'
import { installWindowErrorLogging, sendErrorRecordsTo } from './foundation/diagnostics/error-records.ts'
import { pageLog } from './foundation/diagnostics/page-log.ts'
import { installQueryLog } from './foundation/diagnostics/query-log.ts'
import { logStartupResourceSummary, navigationTimingSummary } from './foundation/diagnostics/timings.ts'
import { installUpdateLoopSampling } from './foundation/diagnostics/update-loops.ts'
import type { PageContext } from './foundation/routes/page-context.ts'
import { frameKindOf, taskIdOfHash, windowKindOfHash } from './foundation/routes/window-kind.ts'
import { loadAuthenticatedModule } from './foundation/start/authenticated-module.ts'
import { followServerBuild } from './foundation/start/build-mismatch.tsx'
import { prefetchChangesWindow, prefetchMainWindow, refreshAccountAtStart } from './foundation/start/first-reads.ts'
import { markHiddenText } from './foundation/start/mark-hidden-text.ts'
import { installStalePageReload } from './foundation/start/stale-page.ts'
import { translate } from './foundation/settings/locale.tsx'
import { authStateQuery } from './shell/gate/auth-state.ts'
import { onboardingSettingsQuery } from './shell/onboarding/onboarding-settings.ts'

export interface StartPageOptions {
  element: Element
  appVersion: string
}

/** How long the first frame may wait for what it shows. */
const firstReadsMs = 400

/**
 * Called when the stale-page handling holds back its reload. The toast has no time limit, so the
 * choice to reload stays with the user.
 */
function reportHeldPage(): void {
  toast.warning({
    title: translate('connection.stale.title'),
    message: translate('connection.stale.detail'),
    duration: Infinity,
    actions: [{ label: translate('connection.reload'), onClick: () => location.reload() }],
  })
}

/** Joins the page to its back end, then shows what its address names. Until then the entry document's picture stays. */
export async function startPage({ element, appVersion }: StartPageOptions): Promise<void> {
  // Installed before anything that can fail. The records get their way to the back end further
  // down, once there is a client.
  installWindowErrorLogging()
  installUpdateLoopSampling()
  markHiddenText(document)
  installStalePageReload({ onHeld: reportHeldPage })
  pageLog('startup', 'renderer navigation timing', navigationTimingSummary)

  // Requested before the sign-in steps so that the download overlaps with them.
  const load = () => Promise.all([import('./routes.tsx'), import('./slots.ts')])
  const routes = loadAuthenticatedModule('page', 'route', { label: 'routes', load })
  // It is awaited below, after steps that may take longer than it does to fail.
  routes.catch(() => {})
  await exchangeUrlAuthParams()
  // On a redirect the start ends here: no client is made and nothing is drawn.
  if (await redirectToConnectSite()) return

  const client = stampStartCalls(await selectBackendTransport())
  const queryClient = createPageQueryClient()
  sendErrorRecordsTo(client)
  installQueryLog(queryClient)
  // Not every client has a connection to follow.
  if (client.connection) followServerBuild(client.connection)

  // What is read before the bridge stands would miss its changes.
  const [[{ createPageRouter }, { slots }]] = await Promise.all([routes, startPageEventBridge(client, queryClient)])
  refreshAccountAtStart({ client, queryClient })
  // Holds the task id only in a changes window that names a task; otherwise it is falsy and the
  // prefetch is skipped.
  const changesOf = windowKindOfHash(location.hash) === 'changes' && taskIdOfHash(location.hash)
  if (changesOf) {
    // Handed over as a function, so the module is not requested until the prefetch calls for it.
    const loadStatusPrefetch = async () =>
      (await import('./foundation/helpers/changes-prefetch.ts')).prefetchChangesWindowStatus
    void prefetchChangesWindow(changesOf, { client, queryClient }, loadStatusPrefetch)
  }
  // Begun together and not awaited yet. Outside the main frame the last entry is just false, which
  // Promise.all accepts as a finished value.
  const firstReads = Promise.all([
    queryClient.prefetchQuery(authStateQuery(client)),
    queryClient.prefetchQuery(onboardingSettingsQuery(client)),
    frameKindOf(location) === 'main' && prefetchMainWindow({ client, queryClient }),
  ])

  // The router gets everything the pages share through this one object, so they use the same cache
  // that the reads above are filling.
  const context: PageContext = {
    client,
    queryClient,
    appVersion,
    outsideApps: client.app,
    pages,
    slots,
    dashboard: dashboardPlaces,
  }
  // Drawn without its rows first, the page would only stand in their way.
  await Promise.race([firstReads, new Promise((resolve) => setTimeout(resolve, firstReadsMs))])
  // Giving these handlers replaces React's own reporting, which is why captureError also writes to
  // the console.
  const root = createRoot(element, { onCaughtError: captureError, onUncaughtError: captureError })
  root.render(
    <StrictMode>
      <RouterProvider router={createPageRouter(context)} />
    </StrictMode>,
  )
  // Safari has none.
  globalThis.requestIdleCallback?.(logStartupResourceSummary)
}

function captureError(error: unknown, info: { componentStack?: string | undefined }) {
  console.error(error)
  captureComponentError(error, info)
}

/**
 * Set before the first await, so a second call returns at once even while the first is still
 * loading its modules.
 */
let isBridgeStarted = false

async function startPageEventBridge(client: BackendClient, queryClient: QueryClient): Promise<void> {
  if (isBridgeStarted) return
  isBridgeStarted = true
  try {
    // All three modules are needed before the bridge can start, so they are fetched in parallel.
    const [{ startEventBridge }, { eventSlots }, { sessionStreams }] = await Promise.all([
      import('./foundation/events/event-bridge.ts'),
      import('./event-slots.ts'),
      import('#ui/session/transcript/stream/session-streams.ts'),
    ])
    pageLog('startup', 'renderer event bridge start')
    startEventBridge({ client, queryClient, streams: sessionStreams, slots: eventSlots })
    pageLog('startup', 'renderer event bridge ready')
  } catch (err) {
    // The page can do without it for a while, but the failure must not go unseen.
    setTimeout(() => {
      // Thrown from a timer, the error leaves this promise and reaches the window's error
      // handling. Thrown directly, it would reject the Promise.all in startPage and the page would
      // not be drawn.
      throw err
    })
  }
}
