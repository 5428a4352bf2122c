import type { TerminalActionReceipt, TerminalReceiptCode } from '#common/terminal/actions.ts'

/** Input that did not reach the terminal, or perhaps did not. `chars` counts what a person typed of it. */
export type DroppedTerminalInput =
  | { origin: 'view'; cause: string; chars: number }
  | { origin: 'held'; cause: 'overflow' | 'stale' | 'not-sent'; chars: number }
  | DroppedByChannel

export interface DroppedByChannel {
  origin: 'channel'
  reason: DroppedInputReason
  status?: TerminalActionReceipt['status']
  code?: TerminalReceiptCode
  seq?: number
  /** Why nobody asks any more. */
  giveUp?: string
  chars: number
}

/** `delivery-unknown`: it may have arrived. */
export type DroppedInputReason = 'not-sent' | 'delivery-unknown' | 'stale' | 'backpressure'

export function reasonOf(dropped: DroppedTerminalInput): DroppedInputReason {
  if (dropped.origin === 'channel') return dropped.reason
  if (dropped.origin === 'view') return 'delivery-unknown'
  return dropped.cause === 'overflow' ? 'backpressure' : dropped.cause
}

/** For the log. */
export function describeDroppedInput(dropped: DroppedTerminalInput): string {
  switch (dropped.origin) {
    case 'view':
      return `reason=delivery-unknown cause=${dropped.cause} chars=${dropped.chars}`
    case 'held':
      return `reason=not-sent cause=held-${dropped.cause} chars=${dropped.chars}`
    case 'channel': {
      const { reason, status, code, seq, giveUp } = dropped
      const facts = Object.entries({ reason, status, code, seq, cause: giveUp })
      return facts.flatMap(([name, value]) => (value === undefined ? [] : [`${name}=${value}`])).join(' ')
    }
  }
}
