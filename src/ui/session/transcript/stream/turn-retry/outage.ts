/** The kind of failure that a retry is about, such as `rate_limited` or `server_error`. */
export type FailureFamily = string

/** How a failed turn went on, told by one row from the first failure to the end. */
export interface TurnRetryOutage {
  family: FailureFamily
  /** `open`: it is still tried again. */
  phase: 'open' | 'recovered' | 'ended'
  /** ISO times here and below; absent when unknown. */
  startedAt?: string
  /** How many retries have failed so far. */
  failed: number
  /** The last retry that was sent; without `max` it is tried until it works. */
  sent?: { at?: string; attempt: number; max?: number }
  recovered?: { at?: string; attempt?: number }
  end?: { reason: TurnRetryEndReason; at?: string; tries: number }
  events: TurnRetryOutageEvent[]
}

export type TurnRetryEndReason = 'message' | 'restart' | 'exhausted' | 'stopped'

export type TurnRetryOutageEvent =
  | { kind: 'cut-off'; error: string }
  | { kind: 'asked'; attempt: number; max?: number; manual: boolean }
  | { kind: 'failed'; attempt: number; error: string }
  | { kind: 'went-through'; attempt: number }
  | { kind: 'end'; reason: TurnRetryEndReason }
