import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import type { ConnectCredentials } from './ssh/askpass/credentials.ts'

/** Whether a window's page comes from this desktop or from the host. */
export type UiMode = 'desktop' | 'host'

/** A running server and the way to it. */
export interface RemoteConnectResult {
  /** The port on 127.0.0.1 from which the window loads. */
  localPort: number
  token: string
  /** The socket of the master connection that carries the tunnel. */
  controlPath?: string
  /** When the server started; changes with every restart. */
  daemonStarted?: number
  roundTripMs: number
  uiMode: UiMode
  /** Closes all that was opened for the connection. Further calls do nothing. */
  cleanup(): Promise<void>
}

/** The parts of an update that lie on a host already. They are brought before anybody has to wait for the update. */
export interface PreparedUpdate {
  readonly needsInstall: boolean
  /** The build that the host had before; empty when it had none. */
  readonly probeVersion: string
  readonly incomingDirName: string
  readonly layerFiles: readonly ShippedLayer[]
  readonly spent: boolean
  /** True for the one caller that may install it. */
  consume(): boolean
  discard(): Promise<void>
}

/** A packed layer that lies on a host and isn't unpacked yet. */
export interface ShippedLayer {
  id: string
  /** The layer's id and `.tar.gz`. */
  name: string
  bytes: number
  /** The hash of the layer's content; empty for a layer without one. */
  key: string
  sha256?: string
  unpackedBytes?: number
}

export interface ConnectOptions {
  /** The name under which this connect holds the update lock. */
  updateLockOwner?: string
  /**
   * The name of an update lock that an earlier run of this desktop left there when it was killed, so that nobody waits
   * for it.
   */
  abandonedLockOwner?: string | undefined
  /** Takes the update lock before anything is installed. Nothing when the host gives none. */
  takeUpdateLock?: () => Promise<{ readonly owner: string; release(): Promise<void> } | undefined>
  /** Installs even what is there already. */
  force?: boolean
  prepared?: PreparedUpdate
  replaceRunning?: boolean
  /** Leaves a server down that somebody stopped on purpose. */
  respectDeliberateStop?: boolean
  /** The server has stopped answering, so an open connection to the host may lead nowhere. */
  isHostSilent?: boolean
}

export interface UpdateLockClaim {
  owner: string
  host: string
  startedAt: string
}

export type UpdateLockOp =
  | { kind: 'acquire'; claim: UpdateLockClaim; wait: boolean }
  | { kind: 'refresh'; owner: string }
  | { kind: 'release'; owner: string }

type OnProgress = (progress: StageProgress) => void

/** Starts the server behind one kind of connection, and connects to it. */
export interface ConnectionResolver {
  start(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal,
    onProgress: OnProgress,
    options: ConnectOptions,
  ): Promise<RemoteConnectResult>
  install(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal,
    onProgress: OnProgress,
    options: ConnectOptions,
  ): Promise<void>
  prepareUpdate(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal,
    onProgress: OnProgress,
    options: ConnectOptions,
  ): Promise<PreparedUpdate>
  stopServer(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal | undefined,
    options: { endSessions?: boolean; replace?: boolean },
  ): Promise<void>
  /** Runs one operation of the update lock on the host, and answers what its script printed. */
  runUpdateLockOp(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    op: UpdateLockOp,
    options: { signal?: AbortSignal; onProgress?: OnProgress },
  ): Promise<string>
}
