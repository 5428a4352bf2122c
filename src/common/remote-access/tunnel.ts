import type { ConnectionRole } from '#common/server/access.ts'

/** `reconnecting`: tried again within seconds. `waiting`: about once a minute. */
export type TunnelStatus = 'off' | 'connecting' | 'active' | 'reconnecting' | 'waiting'

/** The way from paired devices to this back end, through the relay. */
export interface TunnelState {
  status: TunnelStatus
  /** The public origin. */
  url?: string
  sessionId?: string
  /** The page of the relay's console that pairs a device. */
  shareUrl?: string
  /** Why the last attempt failed. */
  error?: string
  errorKind?: 'session-limit' | 'needs-sign-in'
  /** Where sessions are ended, when there are too many. */
  manageSessionsUrl?: string
  /** No relay is set up, so remote access can't be turned on. */
  unavailable?: true
}

/** A browser or a phone that is signed in. Times are ISO texts. */
export interface PairedDevice {
  id: string
  role: ConnectionRole
  label: string | null
  userAgent: string | null
  ipAddress: string | null
  pairedAt: string
  lastConnectedAt: string | null
  /** The device is the one that asks. */
  current: boolean
  connected: boolean
}

export type UnpairReason = 'device-removed' | 'remote-access-off' | 'unused'
