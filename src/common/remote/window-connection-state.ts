import type { ConnectionConfig } from './connection-config.ts'

export type ConnectionPhase = 'disconnected' | 'installing' | 'starting' | 'connecting' | 'reconnecting' | 'connected'

/** A connection is being made or mended. */
export const isActivePhase = (phase: ConnectionPhase): boolean => phase !== 'disconnected' && phase !== 'connected'

/** What may be done to a host's server; one at a time. */
export type ServerActionKind = 'update' | 'restart' | 'stop'

export interface ServerAction {
  kind: ServerActionKind
  /** This window has started the action. */
  startedHere: boolean
}

export interface BuildIds {
  /** The version of the server that runs; absent when it named none. */
  daemon?: string
  /** The version that this desktop can install. */
  available: string
}

/** The versions of what the desktop offers to pages. */
export interface VersionMismatch {
  shell: string
  server: string
}

/** How a window stands to the machine whose back end it shows. */
export interface WindowConnectionState {
  phase: ConnectionPhase
  config?: ConnectionConfig
  /** How long the last round trip took, in milliseconds. */
  rtt: number | null
  buildIds?: BuildIds
  versionMismatch?: VersionMismatch
  serverAction?: ServerAction
}
