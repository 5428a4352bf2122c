import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import { localConnection, rootRoute, type WindowConnection, type WindowRecord } from './window-record.ts'
import type { WindowPersistence } from './window-registry.ts'

/** The server on another machine whose back end a window shows. */
export interface RemoteBinding {
  kind: 'remote'
  /** The address of this computer's end of the way there. */
  baseUrl: string
  /** Goes as bearer token with every request. */
  token: string
  config: ConnectionConfig
  /** When its process started, in milliseconds. */
  daemonStarted?: number
  roundTripMs?: number
}

/** What a page of another machine is told of the connection that it belongs to. */
export const connectionOfPage = (binding: RemoteBinding | undefined) =>
  binding && {
    configId: binding.config.id,
    type: binding.config.type,
    ...(binding.config.name && { name: binding.config.name }),
  }

export interface WindowCreationOptions {
  restoreFrom?: WindowRecord
  /** The route to begin with, such as `#/`, for a window that nothing is remembered of. */
  initialRoute?: string
  /** Opens the root route now and keeps the remembered one for later. */
  loadAtRoot?: boolean
  /** The window stands in for one of this connection until that is back. */
  restoreSplashConfigId?: string
  /** The page tells that it waits for this connection. */
  pendingReconnect?: PendingReconnect
  targetBinding?: RemoteBinding
  /** The connection of a window that is not restored. */
  connection?: WindowConnection
  /** Out of sight until it is revealed. */
  holdShow?: boolean
  /** May take the keyboard though it is restored. */
  takeLaunchFocus?: boolean
  /** The window is not remembered for the next launch. */
  ephemeral?: boolean
}

export interface FirstLoadHooks {
  /** Remembers the window from here on. Missing for one that is not to be remembered. */
  attachPersistence?(from: { route: string; connection: WindowConnection }): WindowPersistence
  holdSavedRoute(persistence: WindowPersistence): void
  rememberPendingReconnect(pending: PendingReconnect): void
  loadRemote(binding: RemoteBinding, route: string): void
  loadLocal(route: string | undefined, search?: string): Promise<void>
  /** Tells of a failure. */
  loadReported(label: string, load: Promise<void>): void
  /** Loads without telling of a failure, which is only noted. */
  loadBestEffort(label: string, load: Promise<void>): void
  bootSearch(mode: { recovery: true } | { restoring: true }): string
}

/** Starts the first page of a new window. */
export function startWindowLoad(options: WindowCreationOptions, hooks: FirstLoadHooks): void {
  const { restoreFrom, initialRoute, loadAtRoot, restoreSplashConfigId, pendingReconnect, targetBinding } = options
  const isSplash = restoreSplashConfigId !== undefined
  const route = restoreFrom?.route ?? initialRoute

  const persistence = hooks.attachPersistence?.({
    route: route ?? rootRoute,
    connection: restoreFrom?.connection ?? options.connection ?? localConnection,
  })
  if (persistence && (loadAtRoot || isSplash)) hooks.holdSavedRoute(persistence)
  if (pendingReconnect) hooks.rememberPendingReconnect(pendingReconnect)

  if (targetBinding) {
    hooks.loadRemote(targetBinding, route ?? '')
  } else if (isSplash) {
    const load = hooks.loadLocal(undefined, hooks.bootSearch({ restoring: true }))
    hooks.loadBestEffort('restore splash local load', load)
  } else {
    const search = pendingReconnect ? hooks.bootSearch({ recovery: true }) : undefined
    hooks.loadReported('local first load', hooks.loadLocal(loadAtRoot ? rootRoute : route, search))
  }
}
