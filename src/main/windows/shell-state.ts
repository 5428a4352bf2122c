import type { SystemNotification } from '#contract/requests/host.ts'
import { translateToEnglish, type Translator } from '#contract/messages/translator.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { BackendServer } from '#backend/server/http/http-server.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { Page } from '#platform/page.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { ConnectionManager } from '../remote/manager/connection-manager.ts'
import type { MainHotkeys } from '../menu/main-hotkeys.ts'
import type { Profiles } from '../profiles/profiles.ts'
import type { ThemeBootProvider } from '../native/theme-boot.ts'
import type { WindowRegistry } from './window-registry.ts'

/**
 * What the parts of the desktop program share. There is one, empty at first: the start fills it, and whoever brings a
 * service that is still missing here gives its field a type.
 */
export interface DesktopShellState {
  backend: BackendRoot | null
  themeBoot: ThemeBootProvider | null
  windowState: WindowRegistry | null
  connectionManager: ConnectionManager | null
  remoteReconnector: { reconnectIfDegraded(configId: string, reason: string): Promise<void> } | null
  internalServer: BackendServer | null
  releaseDeliveryHub: null
  mainHotkeys: MainHotkeys | null
  updaterControls: null
  shutdownController: { shutDown(): Promise<void> } | null
  /** Knows the other profiles, and the windows that they have open. */
  profilesTracker: Profiles | null
  appMenuTranslation: Translator
  /** Puts a screen that says what to do in the place of a page that keeps failing. */
  landFailedPageLoad: ((window: ShellWindow) => void) | null
  /** Opens a further window on the machine that this one shows. False for one that shows this computer. */
  openWindowOnCallersRemote: ((window: ShellWindow, route?: string) => boolean) | null
  /** The machines that a link may name. */
  savedConnectionsForDeepLinks: (() => readonly ConnectionConfig[]) | null
  /**
   * Opens a further window on a machine, for a link that leads there; null when it did not come about. `holder` shows
   * the link.
   */
  openHostWindowForDeepLink:
    | ((config: ConnectionConfig, holder: Page | undefined) => Promise<ShellWindow | null>)
    | null
  /** Opens a window on the other machine that the last one showed. Undefined when that is not saved any more. */
  reopenOnRemote: ((configId: string, route: string | undefined) => ShellWindow | undefined) | null
  /** Answers whether it counts as shown. */
  showNotification: ((notification: SystemNotification) => Promise<boolean>) | null
}

export const createShellState = (): DesktopShellState => ({
  backend: null,
  themeBoot: null,
  windowState: null,
  connectionManager: null,
  remoteReconnector: null,
  internalServer: null,
  releaseDeliveryHub: null,
  mainHotkeys: null,
  updaterControls: null,
  shutdownController: null,
  profilesTracker: null,
  appMenuTranslation: translateToEnglish,
  landFailedPageLoad: null,
  openWindowOnCallersRemote: null,
  savedConnectionsForDeepLinks: null,
  openHostWindowForDeepLink: null,
  reopenOnRemote: null,
  showNotification: null,
})
