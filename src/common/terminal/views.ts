import type { TerminalActionReceipt } from './actions.ts'

/** What a view of a terminal holds. */
export interface TerminalViewBinding {
  terminalId: string
  incarnation: string
  viewId: string
  /** Proves the hold, and resumes it later. */
  lease: string
  producerId: string
  capabilities: TerminalCapabilities
  /** Milliseconds; 0 until the view is served. */
  expiresAt: number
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
  acceptsTail?: boolean
  /** Take control of the size at once, or only when nobody holds it. */
  claim?: { cols: number; rows: number; ifVacant?: boolean }
}

/** A view applies it by clearing when `reset` is set, then writing `restorePrefix` and `data`. */
export interface TerminalReplay {
  terminalId: string
  incarnation: string
  epoch: string
  fromSeq: number
  throughSeq: number
  data: string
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
