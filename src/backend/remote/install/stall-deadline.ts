import { timerDelay } from '#backend/foundation/processes/sleep.ts'
import { startTimeLimit, type TimeoutHold } from '#backend/foundation/processes/time-limit.ts'

/** `stall`: no sign of life for too long. `ceiling`: too long altogether. */
export type StallReason = 'stall' | 'ceiling'

export class StallDeadlineError extends Error {
  override readonly name = 'StallDeadlineError'
  readonly reason: StallReason
  readonly limitMs: number
  readonly label: string

  constructor(reason: StallReason, limitMs: number, label: string) {
    const seconds = Math.round(limitMs / 1000)
    super(
      reason === 'stall'
        ? `${label}: the host has not answered for ${seconds} seconds. Check the connection and try again.`
        : `${label}: it took longer than ${seconds} seconds. Try again when the connection is faster.`,
    )
    this.reason = reason
    this.limitMs = limitMs
    this.label = label
  }
}

export interface StallDeadline {
  /** To be called when the command showed life. */
  touch(): void
  /** Fails with a `StallDeadlineError`; never succeeds. */
  readonly expiry: Promise<never>
  /** Ends the deadline without a failure. */
  cancel(): void
  readonly settled: boolean
}

export interface StallDeadlineOptions {
  stallMs: number
  ceilingMs?: number | undefined
  label?: string | undefined
  /** The deadline stands still while this is open, because the person is asked for a password. */
  promptHold?: TimeoutHold | undefined
}

export function createStallDeadline({
  stallMs,
  ceilingMs,
  label = 'remote operation',
  promptHold,
}: StallDeadlineOptions): StallDeadline {
  const { promise: expiry, reject } = Promise.withResolvers<never>()
  expiry.catch(() => {})
  let settled = false
  let stallTimer: NodeJS.Timeout | undefined

  function settle(): boolean {
    if (settled) return false
    settled = true
    clearTimeout(stallTimer)
    cancelCeiling()
    unwatch?.()
    return true
  }
  const expire = (reason: StallReason, limitMs: number) => {
    if (settle()) reject(new StallDeadlineError(reason, limitMs, label))
  }
  function touch() {
    clearTimeout(stallTimer)
    if (settled || promptHold?.isOpen()) return
    stallTimer = setTimeout(() => expire('stall', stallMs), timerDelay(stallMs)).unref()
  }

  const cancelCeiling = startTimeLimit(ceilingMs ?? 0, () => expire('ceiling', ceilingMs!), promptHold)
  const unwatch = promptHold?.watch(touch)
  touch()
  return {
    touch,
    expiry,
    cancel: () => void settle(),
    get settled() {
      return settled
    },
  }
}
