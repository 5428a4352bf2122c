import { isRecord } from '../json/read.ts'

/** Typed input or a resize, numbered per producer so that nothing is typed twice or out of order. */
export interface TerminalActionRequest {
  terminalId: string
  /** The process run that the view was bound to. */
  incarnation: string
  producerId: string
  /** Position in the producer's stream, from 1. */
  seq: number
  /** Tells a repeated `seq` with other content. */
  digest: string
  lease: string
  action: TerminalAction
}

export type TerminalAction = { kind: 'input'; data: string } | { kind: 'resize'; cols: number; rows: number }

export interface TerminalActionReceipt {
  /** `pending`: sent on, not yet confirmed. `unknown`: can't be proved either way. */
  status: 'applied' | 'rejected' | 'pending' | 'unknown'
  /** 0 for refusals of a geometry claim that never got a number. */
  seq: number
  code?: TerminalReceiptCode
  /** The next `seq` that the producer must send. */
  expectedSeq?: number
  /** The host's order number of an applied action. */
  serverOrder?: number
}

export type TerminalReceiptCode =
  | 'session-mismatch'
  | 'terminal-unavailable'
  | 'write-failed'
  | 'invalid-bounds'
  | 'unsupported'
  | 'control-held'
  | 'queue-full'
  | 'sequence-conflict'
  | 'sequence-gap'
  | 'producer-blocked'
  | 'lease-expired'
  | 'proof-lost'
  | 'history-expired'

export function isTerminalActionRequest(value: unknown): value is TerminalActionRequest {
  if (!isRecord(value) || !isRecord(value.action)) return false
  const { action } = value
  const known =
    (action.kind === 'input' && typeof action.data === 'string') ||
    (action.kind === 'resize' && typeof action.cols === 'number' && typeof action.rows === 'number')
  const texts = [value.terminalId, value.incarnation, value.producerId, value.digest, value.lease]
  return known && typeof value.seq === 'number' && texts.every((text) => typeof text === 'string')
}
