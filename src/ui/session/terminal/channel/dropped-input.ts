import type { TerminalActionReceipt, TerminalReceiptCode } from '#common/terminal/actions.ts'

/** Input that didn't reach the terminal, or may not have. `chars` counts the characters that a person typed. */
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
  /** Why the channel has stopped asking what became of the input. */
  giveUp?: string
  chars: number
}

/** `delivery-unknown`: the input may have arrived. */
export type DroppedInputReason = 'not-sent' | 'delivery-unknown' | 'stale' | 'backpressure'

export function reasonOf(dropped: DroppedTerminalInput): DroppedInputReason {
  if (dropped.origin === 'channel') return dropped.reason
  if (dropped.origin === 'view') return 'delivery-unknown'
  return dropped.cause === 'overflow' ? 'backpressure' : dropped.cause
}

/** Describes dropped input for the log. */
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
