import { isRecord } from '../json/read.ts'
import type { TerminalActionReceipt } from './actions.ts'

/** What a view of a terminal holds. */
export interface TerminalViewBinding extends TerminalViewRef {
  producerId: string
  capabilities: TerminalCapabilities
  /** Milliseconds; 0 until the view is served. */
  expiresAt: number
}

/** How a view names itself in every later call. */
export interface TerminalViewRef {
  terminalId: string
  /** The process run that the view was bound to. */
  incarnation: string
  /** Chosen by the view. */
  viewId: string
  /** Proves the hold, and resumes it later. */
  lease: string
}

export interface TerminalCapabilities {
  orderedActions: boolean
  /** Support isn't known yet; the view asks again by renewing. */
  orderedActionsUnknown?: boolean
  sequencedReplay: boolean
  viewLeases: boolean
}

/** How far a view has come. */
export interface ReplayCursor {
  epoch?: string
  afterSeq?: number
}

export interface TerminalAttachRequest extends ReplayCursor {
  viewId: string
  /** The `lease` of an earlier binding of the same view. */
  resumeToken?: string
  /** The view can begin with the newest output and fetch the rest with a second attach. */
  acceptsTail?: boolean
  /** Take control of the size at once, or only when nobody holds it. */
  claim?: { cols: number; rows: number; ifVacant?: boolean }
}

/** Live output; a single piece has one number. Numbers rise without gaps, also from one epoch to the next. */
export interface TerminalOutputFrame {
  terminalId: string
  incarnation: string
  epoch: string
  fromSeq: number
  throughSeq: number
  data: string
}

/** A view applies it by clearing when `reset` is set, then writing `restorePrefix` and `data`. */
export interface TerminalReplay extends TerminalOutputFrame {
  restorePrefix: string
  reset: boolean
  /** Output that the view had not seen is missing. */
  truncated: boolean
  cols: number
  rows: number
  controlViewId?: string
  tail?: true
}

export interface TerminalAttachResult {
  binding: TerminalViewBinding
  replay: TerminalReplay
  claim?: TerminalActionReceipt
}

export function isTerminalAttachRequest(value: unknown): value is TerminalAttachRequest {
  if (!isRecord(value) || typeof value.viewId !== 'string') return false
  const { claim } = value
  return (
    isOptional(value.resumeToken, 'string') &&
    isOptional(value.epoch, 'string') &&
    isOptional(value.afterSeq, 'number') &&
    isOptional(value.acceptsTail, 'boolean') &&
    (claim === undefined ||
      (isRecord(claim) &&
        typeof claim.cols === 'number' &&
        typeof claim.rows === 'number' &&
        isOptional(claim.ifVacant, 'boolean')))
  )
}

const isOptional = (value: unknown, type: 'string' | 'number' | 'boolean') =>
  value === undefined || typeof value === type
