import { serverDrainMs } from '#common/remote/restart-cost.ts'

/** Counts the tool calls that run, so that a restart can wait for them. */
export interface RestartDrainCoordinator {
  readonly activeCount: number
  subscribeActiveCount(listener: (count: number) => void): () => void
  /** Set while a restart waits. No further call may begin then. */
  readonly isDraining: boolean
  /** Notes that a call begins. Its signal is aborted when a restart begins to wait for the call. */
  enter(): { signal: AbortSignal } & Disposable
}

export interface DrainResult {
  outcome: 'drained' | 'timed-out' | 'ended'
  /** The number of calls that still run. */
  activeToolCalls: number
  /** The number of sessions whose calls wait in their Orbiters for the next back end. */
  heldSessions: number
  /** The number of sessions whose calls fail until the next back end runs. */
  refusedSessions: number
}

export interface RestartDrain {
  /** Holds new calls back and waits for those that run. When it is called twice, both callers get the same answer. */
  begin(): Promise<DrainResult>
  /** Lets calls go on, since the restart was called off. */
  end(): Promise<void>
}

/** The forwarders through which agents in Orbiters reach the tools. */
export interface McpForwarders {
  park(): Promise<{ outcome: 'refused' | 'held' | 'unconfirmed' }[]>
  resume(): Promise<void>
}

export function createRestartDrain({
  forwarders,
  drainMs = serverDrainMs,
}: {
  forwarders: McpForwarders
  drainMs?: number
}): {
  drain: RestartDrain
  coordinator: RestartDrainCoordinator
} {
  const calls = new Set<AbortController>()
  const listeners = new Set<(count: number) => void>()
  let current: { ended: AbortController; result: Promise<DrainResult>; isParked: boolean } | undefined

  function announce(): void {
    for (const listener of listeners) listener(calls.size)
  }

  const coordinator: RestartDrainCoordinator = {
    get activeCount() {
      return calls.size
    },
    get isDraining() {
      return current?.isParked ?? false
    },
    subscribeActiveCount(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    enter() {
      const call = new AbortController()
      calls.add(call)
      announce()
      return {
        signal: call.signal,
        [Symbol.dispose]() {
          calls.delete(call)
          announce()
        },
      }
    },
  }

  async function waitForCalls(ended: AbortSignal): Promise<DrainResult['outcome']> {
    const { promise, resolve } = Promise.withResolvers<DrainResult['outcome']>()
    const timer = setTimeout(resolve, drainMs, 'timed-out')
    const unsubscribe = coordinator.subscribeActiveCount((count) => count === 0 && resolve('drained'))
    ended.addEventListener('abort', () => resolve('ended'))
    if (calls.size === 0) resolve('drained')
    for (const call of calls) call.abort()
    return promise.finally(() => {
      clearTimeout(timer)
      unsubscribe()
    })
  }

  async function drainCalls(ended: AbortSignal): Promise<DrainResult> {
    // Calls are refused only after the parking: one that a forwarder can hold must not fail meanwhile.
    const parked = await forwarders.park()
    if (!ended.aborted) current!.isParked = true
    const outcome = ended.aborted ? 'ended' : await waitForCalls(ended)
    const heldSessions = parked.filter((session) => session.outcome === 'held').length
    return { outcome, activeToolCalls: calls.size, heldSessions, refusedSessions: parked.length - heldSessions }
  }

  return {
    coordinator,
    drain: {
      begin() {
        const ended = new AbortController()
        current ??= { ended, result: drainCalls(ended.signal), isParked: false }
        return current.result
      },
      async end() {
        if (!current) return
        const { ended, result } = current
        current = undefined
        ended.abort()
        await Promise.allSettled([result])
        // Another restart may have begun meanwhile, and keeps them parked.
        if (!current) await forwarders.resume()
      },
    },
  }
}
