export type Fetch = typeof globalThis.fetch

/**
 * The clock of a request's time-out, which can stand still while the request waits for something other than the server.
 */
export interface PausableTimeout {
  pause(): void
  resume(): void
}

const timeouts = new WeakMap<AbortSignal, PausableTimeout>()

/** The time-out behind a request's signal, when `createTimeoutController` made it. */
export function timeoutOfSignal(signal: AbortSignal | null | undefined): PausableTimeout | undefined {
  return signal ? timeouts.get(signal) : undefined
}

/** One time-out for all requests made through its `fetch`, together with reading their answers. */
export function createTimeoutController(fetch: Fetch, timeoutMs: number): { fetch: Fetch; dispose(): void } {
  const controller = new AbortController()
  const signals = new Set<AbortSignal>()
  let leftMs = timeoutMs
  let armedAt = 0
  let timer: NodeJS.Timeout | undefined
  let pauses = 0
  let isDisposed = false

  const arm = () => {
    armedAt = performance.now()
    timer = setTimeout(() => controller.abort(new DOMException('Timed out', 'TimeoutError')), leftMs)
  }
  const disarm = () => {
    clearTimeout(timer)
    timer = undefined
  }
  const timeout: PausableTimeout = {
    pause() {
      pauses++
      if (!timer) return
      disarm()
      leftMs = Math.max(0, leftMs - (performance.now() - armedAt))
    },
    resume() {
      pauses--
      if (pauses === 0 && !isDisposed && !controller.signal.aborted) arm()
    },
  }
  arm()

  return {
    fetch(input, init) {
      const own = init?.signal ?? (input instanceof Request ? input.signal : undefined)
      const signal = AbortSignal.any(own ? [own, controller.signal] : [controller.signal])
      timeouts.set(signal, timeout)
      signals.add(signal)
      return fetch(input, { ...init, signal })
    },
    dispose() {
      disarm()
      isDisposed = true
      for (const signal of signals) timeouts.delete(signal)
      signals.clear()
    },
  }
}
