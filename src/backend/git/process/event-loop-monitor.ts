const intervalMs = 250
const minLagMs = 20
const ringCapacity = 256

/** Notes when the event loop was late, so that a slow command can be told from a busy process. */
export class EventLoopMonitor {
  #timer: NodeJS.Timeout | undefined
  #expectedMonoMs = 0
  #ring: { endMs: number; lagMs: number }[] = []

  start(): void {
    if (this.#timer) return
    this.#expectedMonoMs = performance.now() + intervalMs
    this.#timer = setInterval(() => this.tick(), intervalMs).unref()
  }

  stop(): void {
    clearInterval(this.#timer)
    this.#timer = undefined
    this.#ring = []
  }

  tick(): void {
    const now = performance.now()
    this.record(Date.now(), Math.round(now - this.#expectedMonoMs))
    this.#expectedMonoMs = now + intervalMs
  }

  record(endMs: number, lagMs: number): void {
    if (lagMs >= minLagMs && this.#ring.push({ endMs, lagMs }) > ringCapacity) this.#ring.shift()
  }

  maxDelaySince(time: number): number {
    return Math.max(0, ...this.#ring.filter(({ endMs }) => endMs >= time).map(({ lagMs }) => lagMs))
  }
}
