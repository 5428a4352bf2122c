import type { RequestLane } from '#contract/requests/method.ts'

/** How many calls of each lane may run at one time. */
export interface LaneSizes {
  background: number
  upstream: number
  /** How many of the `upstream` places slow requests may take. */
  upstreamSlow: number
}

/**
 * A browser opens six connections to a server, for all its windows together. So that what somebody waits for always finds
 * one, the other lanes leave it free. A list that waits for a host that hangs must not hold up the lists of the others.
 */
export const laneSizes: LaneSizes = { background: 2, upstream: 3, upstreamSlow: 2 }

/** Keeps reads in the background, and calls that wait on other servers, out of the way of what somebody waits for. */
export interface RequestLanes {
  /** An abort takes a waiting task out of its lane; one that has started is its own affair. */
  run<T>(lane: RequestLane, task: () => Promise<T>, signal?: AbortSignal): Promise<T>
}

type QueuedLane = Exclude<RequestLane, 'interactive'>

/** Limits the calls of this page alone. */
export function createRequestLanes(sizes: LaneSizes): RequestLanes {
  checkSizes(sizes)
  const background = new LanePool(sizes.background, sizes.background)
  const upstream = new LanePool(sizes.upstream, Math.min(sizes.upstreamSlow, sizes.upstream))
  const lanes: Record<QueuedLane, { pool: LanePool; slow: boolean }> = {
    background: { pool: background, slow: false },
    upstream: { pool: upstream, slow: false },
    'upstream-slow': { pool: upstream, slow: true },
  }
  return {
    async run(lane, task, signal) {
      signal?.throwIfAborted()
      if (lane === 'interactive') return task()
      if (!Object.hasOwn(lanes, lane)) throw unknownLane(lane)
      const { pool, slow } = lanes[lane]
      return pool.run(task, slow, signal)
    },
  }
}

interface WaitingCall {
  slow: boolean
  start(): void
}

class LanePool {
  readonly #limit: number
  readonly #slowLimit: number
  #active = 0
  #slowActive = 0
  readonly #waiting: WaitingCall[] = []

  constructor(limit: number, slowLimit: number) {
    this.#limit = limit
    this.#slowLimit = slowLimit
  }

  async run<T>(task: () => Promise<T>, slow: boolean, signal?: AbortSignal): Promise<T> {
    if (!this.#mayStart(slow)) await this.#turn(slow, signal)
    else this.#take(slow)
    try {
      return await task()
    } finally {
      this.#active--
      if (slow) this.#slowActive--
      this.#startWaiting()
    }
  }

  #mayStart(slow: boolean): boolean {
    return this.#active < this.#limit && (!slow || this.#slowActive < this.#slowLimit)
  }

  #take(slow: boolean) {
    this.#active++
    if (slow) this.#slowActive++
  }

  #turn(slow: boolean, signal?: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const leave = () => {
        this.#waiting.splice(this.#waiting.indexOf(call), 1)
        reject(signal?.reason as Error)
      }
      const call: WaitingCall = {
        slow,
        start() {
          signal?.removeEventListener('abort', leave)
          resolve()
        },
      }
      this.#waiting.push(call)
      signal?.addEventListener('abort', leave, { once: true })
    })
  }

  /** A slow call that has to go on waiting is overtaken by the others, never the other way round. */
  #startWaiting() {
    for (let index = 0; index < this.#waiting.length && this.#active < this.#limit;) {
      const call = this.#waiting[index]!
      if (!this.#mayStart(call.slow)) {
        index++
        continue
      }
      this.#waiting.splice(index, 1)
      // Taken here, not when the call goes on: until then others would find the place free.
      this.#take(call.slow)
      call.start()
    }
  }
}

/** What lanes use of `navigator.locks`. */
export interface WindowLocks {
  request<T>(name: string, options: { signal: AbortSignal }, held: () => Promise<T>): Promise<T>
}

/**
 * Limits the calls of all windows that name the same `scope`: each place in a lane is a lock that the browser gives to one
 * of them. A window whose locks fail goes on with lanes of its own.
 */
export function createLockedRequestLanes(locks: WindowLocks, sizes: LaneSizes, scope: string): RequestLanes {
  checkSizes(sizes)
  const namesOf = (lane: QueuedLane, count: number) =>
    Array.from({ length: count }, (_, index) => `orvane:lanes:${scope}:${lane}:${index}`)
  const places: Record<QueuedLane, string[]> = {
    background: namesOf('background', sizes.background),
    upstream: namesOf('upstream', sizes.upstream),
    'upstream-slow': namesOf('upstream-slow', Math.min(sizes.upstreamSlow, sizes.upstream)),
  }
  let ownLanes: RequestLanes | undefined

  return {
    async run(lane, task, signal) {
      if (ownLanes) return ownLanes.run(lane, task, signal)
      signal?.throwIfAborted()
      if (lane === 'interactive') return task()
      if (!Object.hasOwn(places, lane)) throw unknownLane(lane)
      try {
        if (lane !== 'upstream-slow') return await holdAny(locks, places[lane], task, signal)
        return await holdAny(locks, places[lane], () => holdAny(locks, places.upstream, task, signal), signal)
      } catch (err) {
        if (!(err instanceof LockFailure)) throw err
        ownLanes ??= createRequestLanes(sizes)
        return ownLanes.run(lane, task, signal)
      }
    },
  }
}

class LockFailure extends Error {}

/** Asks for all names at once, and runs the task under the first that is granted. */
async function holdAny<T>(
  locks: WindowLocks,
  names: readonly string[],
  task: () => Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  signal?.throwIfAborted()
  return new Promise((resolve, reject) => {
    const withdrawal = new AbortController()
    /** Answers whether it was not settled before. */
    const settle = () => {
      if (withdrawal.signal.aborted) return false
      withdrawal.abort()
      signal?.removeEventListener('abort', giveUp)
      return true
    }
    const giveUp = () => settle() && reject(signal?.reason as Error)
    signal?.addEventListener('abort', giveUp, { once: true })

    const hold = async () => {
      if (!settle()) return
      const result = Promise.try(task)
      resolve(result)
      await Promise.allSettled([result])
    }
    for (const name of names) {
      Promise.try(() => locks.request(name, { signal: withdrawal.signal }, hold)).catch((cause: unknown) => {
        if (settle()) reject(new LockFailure('A lane can not be locked', { cause }))
      })
    }
  })
}

function checkSizes(sizes: LaneSizes): void {
  for (const [lane, size] of Object.entries(sizes)) {
    if (!Number.isSafeInteger(size) || size < 1)
      throw new RangeError(`request lanes: ${lane} can not hold ${size} calls`)
  }
}

const unknownLane = (lane: string) => new Error(`request lanes: unknown lane ${lane}`)
