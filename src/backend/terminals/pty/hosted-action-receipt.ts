import type { PtyActionResult } from '#common/orbiter/frames.ts'
import type { TerminalActionReceipt, TerminalReceiptCode } from '#common/terminal/actions.ts'

const refusals = new Map<string | undefined, TerminalReceiptCode>([
  ['queue-full', 'queue-full'],
  ['invalid-action', 'invalid-bounds'],
  ['session-mismatch', 'terminal-unavailable'],
])

/**
 * The receipt that a view gets for an action that an Orbiter has answered. `seq` is the view's own number; `resent`
 * says that the frame was sent again after a reconnect.
 */
export function mapOrderedActionResult(result: PtyActionResult, seq: number, resent: boolean): TerminalActionReceipt {
  const { status, code, expectedSeq, serverOrder } = result
  if (status === 'applied') return { status: 'applied', seq, ...(serverOrder !== undefined && { serverOrder }) }
  if (status === 'unknown') return { status: 'unknown', seq, code: 'write-failed' }
  // An Orbiter that expects the first number has forgotten the producer, and with it whether the first sending arrived.
  const isForgotten = code === 'sequence-gap' && resent && (expectedSeq === undefined || expectedSeq <= 1)
  if (code === 'history-expired' || isForgotten) return { status: 'unknown', seq, code: 'proof-lost' }
  return { status: 'rejected', seq, code: refusals.get(code) ?? 'write-failed' }
}
