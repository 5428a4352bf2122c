import { wireLimits } from '#common/orbiter/frames.ts'

/** Numbers that a caller may set for one connection. */
export interface ConnectionLimitOptions {
  /** The limit for connecting, and for the handshake. */
  timeoutMs?: number
  /** The limit for each write, send and answer. */
  operationTimeoutMs?: number
  /** The limit for starting the hosted program; never shorter than that of an operation. */
  spawnTimeoutMs?: number
  /** The limit for a whole replay, with the time that its handlers take. */
  replayTimeoutMs?: number
  maxFrameBytes?: number
  /** The largest JSON-RPC line, in bytes. */
  maxRecordBytes?: number
  /** How many bytes of unread frames, and of lines that wait to be sent, may gather. */
  maxQueuedBytes?: number
  /** Reading pauses when this many bytes are unread. The default is the highest value. */
  pauseQueuedBytes?: number
  pauseQueuedFrames?: number
}

export interface ConnectionLimits extends Required<ConnectionLimitOptions> {
  resumeQueuedBytes: number
  resumeQueuedFrames: number
}

const defaults: Record<Exclude<keyof ConnectionLimitOptions, `pause${string}`>, number> = {
  timeoutMs: 10_000,
  operationTimeoutMs: 10_000,
  spawnTimeoutMs: 60_000,
  replayTimeoutMs: 120_000,
  maxFrameBytes: wireLimits.maxFrameBytes,
  maxRecordBytes: wireLimits.maxRecordBytes,
  maxQueuedBytes: 64 * 1024 * 1024,
}
const maxQueuedFrames = 4096
const pauseDivisor = 4
const resumeDivisor = 8

/** How many sends, unwritten terminal actions and unanswered ordered actions may wait, each for itself. */
export const maxWaitingActions = 256
/** How many requests for screens, texts and lists of processes may lack an answer, each kind for itself. */
export const maxRequestsInFlight = 64
export const maxWaitsInFlight = 256
/** How much typed input one frame carries, in bytes. */
export const inputChunkBytes = 16 * 1024

export function resolveLimits(options: ConnectionLimitOptions): ConnectionLimits {
  const { pauseQueuedBytes, pauseQueuedFrames } = options
  const limits = { ...defaults }
  for (const name of Object.keys(defaults) as (keyof typeof defaults)[]) limits[name] = options[name] ?? defaults[name]
  for (const [name, value] of Object.entries({ ...limits, pauseQueuedBytes, pauseQueuedFrames })) {
    if (value === undefined || (Number.isSafeInteger(value) && value > 0)) continue
    throw new RangeError(`${name} must be a positive whole number`)
  }
  const bytes = thresholds(limits.maxQueuedBytes, pauseQueuedBytes)
  const frames = thresholds(maxQueuedFrames, pauseQueuedFrames)
  return {
    ...limits,
    spawnTimeoutMs: Math.max(limits.spawnTimeoutMs, limits.operationTimeoutMs),
    pauseQueuedBytes: bytes.pause,
    resumeQueuedBytes: bytes.resume,
    pauseQueuedFrames: frames.pause,
    resumeQueuedFrames: frames.resume,
  }
}

function thresholds(cap: number, given: number | undefined) {
  const pause = Math.max(1, Math.floor(cap / pauseDivisor))
  if (given === undefined) return { pause, resume: Math.floor(cap / resumeDivisor) }
  const chosen = Math.min(given, pause)
  return { pause: chosen, resume: Math.floor(chosen / resumeDivisor) }
}
