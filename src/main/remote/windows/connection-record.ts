import type { BuildIds, ServerActionKind, VersionMismatch } from '#common/remote/window-connection-state.ts'
import type { ReconnectCause } from '#contract/desktop-channels/host-bridge.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import type { HealthProbe } from './health-probe.ts'

export type OperationKind = 'reconnect' | ServerActionKind

/** The one thing that is being done to a connection's server. */
export interface Operation {
  kind: OperationKind
  actingWindowId: number | undefined
  startedAt: number
  /** Never rejects. */
  done: Promise<void>
  /** False where it can't be cancelled. */
  cancel(): boolean
}

/** A window that is to show a connection's server as soon as that answers, and what it shows meanwhile. */
export type WaitEntry =
  | { surface: 'remote'; previous: RemoteBinding }
  | { surface: 'splash'; route: string }
  | { surface: 'recovery'; postConnectRoute: string }

/** Why a window doesn't show its server any more. Empty when the person wanted it so. */
export interface LandingReason {
  error?: string
  cause?: ReconnectCause
}

export interface RetryEntry {
  failures: number
  abort: AbortController
  due: boolean
}

export interface Following {
  windowId: number
  abort: AbortController
  /** Why it is to end: the person cancelled, the server is being stopped, or the window has left. */
  stop: 'cancelled' | 'stopped' | 'left' | undefined
}

/** What the windows on one connection share. */
export interface ConnectionRecord {
  readonly configId: string
  /** The server process that they were last bound to. */
  daemon: string | undefined
  /** The server has stopped answering. */
  degraded: boolean
  buildIds: BuildIds | undefined
  versionMismatch: VersionMismatch | undefined
  rtt: number | null
  readonly waiting: Map<number, WaitEntry>
  readonly retrying: Map<number, RetryEntry>
  operation: Operation | undefined
  health: HealthProbe | undefined
  following: Following | undefined
  chain: Promise<void> | undefined
  /** Ends the chain's wait for a retry. */
  wake: (() => void) | undefined
  stopping: boolean
}

export const createRecord = (configId: string): ConnectionRecord => ({
  configId,
  daemon: undefined,
  degraded: false,
  buildIds: undefined,
  versionMismatch: undefined,
  rtt: null,
  waiting: new Map(),
  retrying: new Map(),
  operation: undefined,
  health: undefined,
  following: undefined,
  chain: undefined,
  wake: undefined,
  stopping: false,
})

/** Tells one start of a server from the next: each has a token of its own. */
export const daemonOf = ({ token }: RemoteBinding): string => token
