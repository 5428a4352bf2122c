import { CancellationError, toError } from '#common/async/cancellation.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'

export interface GateOptions {
  /** The time limit in milliseconds; 0 or less turns it off. */
  timeout?: number
  /** Whether calls fail at the limit. If false, the operation runs a second time, and its callers get that answer. */
  rejectOnTimeout?: boolean
  onDeadlock?: (event: { key: string; prop: string; timeout: number; status: 'aborted' | 'warning' }) => void
}

const warningThresholdsMs = [90_000, 180_000]

/** Makes a gate, in which a call shares the running one with the same name and equal arguments. */
export function createGate({ timeout = 300_000, rejectOnTimeout = true, onDeadlock }: GateOptions = {}) {
  const pending = new Map<string, Promise<unknown>>()

  return function gate<Value>(method: string, args: readonly unknown[], run: () => Promise<Value>): Promise<Value> {
    const prop = `$gate$${method}`
    const key = `${prop}${JSON.stringify(args)}`
    const running = pending.get(key)
    if (running) return running as Promise<Value>

    const { promise, resolve, reject } = Promise.withResolvers<Value>()
    const release = () => {
      for (const timer of timers) clearTimeout(timer)
      if (pending.get(key) === promise) pending.delete(key)
    }
    const warn = (ms: number) => {
      Logger.warn(`[gate] ${method} has been pending for ${ms / 1000}+ seconds (possible deadlock) prop=${prop}`)
      onDeadlock?.({ key, prop, timeout: ms, status: 'warning' })
    }
    const giveUp = () => {
      Logger.warn(`[gate] ${method} timeout after ${timeout}ms, forcing gate clear prop=${prop}`)
      onDeadlock?.({ key, prop, timeout, status: 'aborted' })
      release()
      if (rejectOnTimeout)
        reject(new CancellationError(new Error(`Gate timeout: ${method} exceeded ${timeout}ms`), 'timeout'))
      else resolve(run())
    }
    const timers = warningThresholdsMs
      .filter((ms) => timeout <= 0 || ms < timeout)
      .map((ms) => setTimeout(warn, ms, ms).unref())
    if (timeout > 0) timers.push(setTimeout(giveUp, timeout).unref())
    pending.set(key, promise)
    Promise.try(run)
      .finally(release)
      .then(resolve, (err: unknown) => reject(toError(err)))
    return promise
  }
}
