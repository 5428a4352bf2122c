import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import type { ConnectCredentials } from './ssh/askpass/credentials.ts'

/** Whether a window's page comes from this desktop or from the host. */
export type UiMode = 'desktop' | 'host'

/** A server that answers, and the way to it. */
export interface RemoteConnectResult {
  /** On 127.0.0.1; what the window loads. */
  localPort: number
  token: string
  /** Of the master connection that carries the tunnel. */
  controlPath?: string
  /** Changes when the server restarts. */
  daemonStarted?: number
  roundTripMs: number
  uiMode: UiMode
  /** Lets go of all that leads there. Further calls do nothing. */
  cleanup(): Promise<void>
}

/** What was brought to a host for an update, before anybody is asked to wait for it. */
export interface PreparedUpdate {
  readonly needsInstall: boolean
  /** That is installed; empty when none is. */
  readonly probeVersion: string
  readonly incomingDirName: string
  readonly layerFiles: readonly ShippedLayer[]
  readonly spent: boolean
  /** True for the one caller that may install it. */
  consume(): boolean
  discard(): Promise<void>
}

/** A packed layer that lies on a host, not unpacked yet. */
export interface ShippedLayer {
  id: string
  /** Its id and `.tar.gz`. */
  name: string
  bytes: number
  /** Empty for a layer without one. */
  key: string
  sha256?: string
  unpackedBytes?: number
}

export interface ConnectOptions {
  /** Names the update lock that this connect holds. */
  updateLockOwner?: string
  /** Names one that an earlier run of this desktop left there as it was killed: nobody is to be waited for. */
  abandonedLockOwner?: string | undefined
  /** Takes that lock before anything is installed. Nothing when the host gives none. */
  takeUpdateLock?: () => Promise<{ readonly owner: string; release(): Promise<void> } | undefined>
  /** Installs even what is there already. */
  force?: boolean
  prepared?: PreparedUpdate
  replaceRunning?: boolean
  /** Leaves a server down that somebody stopped on purpose. */
  respectDeliberateStop?: boolean
  /** The server has stopped answering, so whatever is open to the host may lead nowhere. */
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

/** Brings the server of one kind of connection up, and leads to it. */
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
  /** Answers what the lock's script printed. */
  runUpdateLockOp(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    op: UpdateLockOp,
    options: { signal?: AbortSignal; onProgress?: OnProgress },
  ): Promise<string>
}
