/*
 * Decides what happens when a page in a window fails to load, and carries it out. `watch` listens
 * to a window, notes its last route and turns each failure into facts, from which
 * `decideLoadFailure` picks ignoring, retrying or recovering. Retries run through `pageLoadRetry`;
 * when those of a server's page are used up, the connection is renewed if needed and the window
 * gets the local recovery screen. The maps by window id are shared by all these steps, and since
 * other flows may take the window meanwhile, each delayed step checks again before it acts. `end`
 * must be called once a page is there.
 */
import { windowPresets, type PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../../desktop-context.ts'
import { loggedAddress } from '../../start/start-marks.ts'
import { bootSearch, remoteAddress, type OpenedAppWindow } from '../app-windows.ts'
import type { RemoteBinding } from '../first-load.ts'
import { pageLoadRetry } from '../health/page-load-retry.ts'
import { isAbortedLoad } from '../health/watch-page-health.ts'
import { isTrustedLocalUrl } from '../outside-addresses.ts'
import { isRoute, rootRoute } from '../window-record.ts'

/** What windows need of the connections to other machines when a page fails. */
export interface RemoteRecovery {
  /** The server that the window is bound to now. */
  getBinding: (windowId: number) => RemoteBinding | undefined
  /**
   * While this or one of the next two holds, another flow owns the window, and failures of a
   * server's page are left to it.
   */
  isRecovering: (windowId: number) => boolean
  isReconnecting: (windowId: number) => boolean
  isUpdating: (windowId: number) => boolean
  /**
   * Awaited before the recovery screen is shown. A rejection is logged and does not stop that
   * screen.
   */
  reconnectIfDegraded: (configId: string, reason: string) => Promise<unknown>
  onBlockedDisconnectedNavigation: (windowId: number) => void
}

interface LoadFailure {
  url: string
  errorCode: string
  isMainFrame: boolean
}

/**
 * Holds conclusions in place of the URL, so the decision needs neither the window nor the
 * connections.
 */
export interface LoadFailureFacts extends Omit<LoadFailure, 'url'> {
  failedUrlIsTrustedLocal: boolean
  intendedRemote: boolean
  failedUrlOnBoundPage: boolean
  isRecovering: boolean
  isReconnecting: boolean
  isUpdating: boolean
}

/** What to do about a failed load. `ignore` also where another flow is about to give the window a page. */
export function decideLoadFailure(facts: LoadFailureFacts): 'ignore' | 'retry' | 'recover' {
  if (!facts.isMainFrame || isAbortedLoad(facts.errorCode)) return 'ignore'
  // Must come before the check for other flows: the recovery screen is itself a local page, and it
  // has to be retried even while the window is recovering.
  if (facts.failedUrlIsTrustedLocal) return 'retry'
  if (!facts.intendedRemote || facts.isRecovering || facts.isReconnecting || facts.isUpdating) return 'ignore'
  // A failure elsewhere than on the bound server is not worth repeating, as that address is no
  // longer the one the window belongs to.
  return facts.failedUrlOnBoundPage ? 'retry' : 'recover'
}

/** A server's page that a window is to show, and that has failed. */
interface PendingLoad {
  binding: RemoteBinding
  configId: string
  route: string
  errorCode: string
}

/** Tries a page that failed again. When a server's page keeps failing, its window gets the recovery screen. */
export function createFailedLoads(
  desktop: Pick<DesktopContext, 'state' | 'logger' | 'tracker' | 'windows'>,
  remote: RemoteRecovery,
) {
  const { state, tracker, windows } = desktop
  const logger = desktop.logger.child('windows')
  const watched = tracker.byWindowId<OpenedAppWindow>()
  const pendingLoads = tracker.byWindowId<PendingLoad>()
  const lastRoutes = tracker.byWindowId<string>()
  const isTaken = (id: number) => remote.isRecovering(id) || remote.isReconnecting(id) || remote.isUpdating(id)

  const classifyLoadFailure = ({ id }: ShellWindow, { url, ...failure }: LoadFailure) => {
    const [pending, binding] = [pendingLoads.get(id), remote.getBinding(id)]
    // The pending load keeps the binding of its first failure. If the server has since moved, say
    // from port 1 to port 2, the two differ and the answer becomes `recover`.
    const isBound = binding !== undefined && pending?.binding.baseUrl === binding.baseUrl
    return decideLoadFailure({
      ...failure,
      failedUrlIsTrustedLocal: isTrustedLocalUrl(url),
      intendedRemote: pending !== undefined || binding !== undefined,
      failedUrlOnBoundPage: isBound && URL.parse(url)?.origin === URL.parse(binding.baseUrl)?.origin,
      isRecovering: remote.isRecovering(id),
      isReconnecting: remote.isReconnecting(id),
      isUpdating: remote.isUpdating(id),
    })
  }

  // Puts a local page in place of the server's. The presets are set before the load, because they
  // are meant for the page that is about to start. Windows without a remote connection are left
  // alone.
  const landFailedPageLoad = (window: ShellWindow) => {
    const connection = watched.get(window.id)?.connection
    if (connection?.kind !== 'remote') return
    const postConnectRoute = lastRoutes.get(window.id) ?? rootRoute
    const pending: PendingReconnect = { configId: connection.configId, postConnectRoute, cause: 'page-load' }
    window.page.preset(windowPresets.bindingKind, 'local')
    window.page.preset(windowPresets.pendingReconnect, pending)
    windows
      .load(window, postConnectRoute, bootSearch({ recovery: true }))
      .catch((err: unknown) => logger.warn('the recovery screen did not load', { windowId: window.id, err }))
  }
  state.landFailedPageLoad = landFailedPageLoad

  const onPageLoadProbeFailed = async (windowId: number, url: string) => {
    const pending = pendingLoads.get(windowId)
    if (pending) {
      await remote
        .reconnectIfDegraded(pending.configId, 'page-load probe failed')
        .catch((err: unknown) => logger.warn('the connection could not be renewed', { windowId, err }))
    }
    // Compares identity: each new failure stores a new object and `end` removes it, so a
    // difference means that the window has moved on during the wait. Only an unchanged entry may
    // be deleted, or the newer load would lose its record.
    const isCurrent = pending === pendingLoads.get(windowId)
    if (isCurrent) pendingLoads.delete(windowId)
    const window = watched.get(windowId)?.window
    const fields = { windowId, errorCode: pending?.errorCode, url: loggedAddress(url) }
    // The window may also have gone, or been taken by another flow, while the connection was
    // renewed. Loading the recovery screen then would replace that flow's page.
    if (!isCurrent || !window || isTaken(windowId)) {
      logger.info('remote page kept failing to load; another flow took the window', fields)
      return
    }
    logger.warn('remote page kept failing to load, showing the recovery screen', fields)
    landFailedPageLoad(window)
  }

  const retries = pageLoadRetry<number, LoadFailure>({
    // A retry of the server's page would take the place of the one that another flow is loading.
    isCurrent: (windowId, { url }) => watched.has(windowId) && (isTrustedLocalUrl(url) || !isTaken(windowId)),
    retry(windowId, { url }) {
      // The assertion holds because `isCurrent` requires the window to be watched.
      const { page } = watched.get(windowId)!.window
      // A server's page is loaded from its binding and route, since the failed URL alone may lack
      // the route. A local page is loaded again by its own URL.
      const pending = isTrustedLocalUrl(url) ? undefined : pendingLoads.get(windowId)
      // A failure comes back as the next `loadFailed`.
      page.loadUrl(pending ? remoteAddress(pending.binding, pending.route) : url).catch(() => {})
    },
    onExhausted(windowId, { url, errorCode }) {
      // For a local page there is nothing left to fall back on, so the failure is just logged.
      if (isTrustedLocalUrl(url)) logger.error('the local page kept failing to load', { windowId, errorCode })
      else void onPageLoadProbeFailed(windowId, url)
    },
  })

  return {
    /** The window has a page again. */
    end: (windowId: number) => {
      retries.cancel(windowId)
      pendingLoads.delete(windowId)
    },
    watch(opened: OpenedAppWindow) {
      const { window } = opened
      const { id, page } = window
      const noteRoute = (url: string) => {
        // A hash that is no valid route leaves the last good one in place.
        const route = URL.parse(url)?.hash
        if (isRoute(route)) lastRoutes.set(id, route)
      }
      watched.set(id, opened)
      // Sets a first route before any page commits, which the assertion in the `loadFailed`
      // handler relies on.
      lastRoutes.set(id, opened.route)
      page.on('committed', noteRoute)
      page.on('loadFailed', (failure) => {
        const binding = remote.getBinding(id)
        if (failure.isMainFrame && binding) {
          const load = { binding, configId: binding.config.id, route: lastRoutes.get(id)! }
          // The older entry is spread last, so binding and route stay those of the first failure
          // until `end` or recovery clears them; only the error code is renewed. This has to
          // happen before the failure is classified: without a pending load the page would not
          // count as bound, and the first failure would skip the retries.
          pendingLoads.set(id, { ...load, ...pendingLoads.get(id), errorCode: failure.errorCode })
        }
        const decision = classifyLoadFailure(window, failure)
        if (decision === 'retry') retries.failed(id, failure)
        else if (decision === 'recover') void onPageLoadProbeFailed(id, failure.url)
      })
    },
  }
}
