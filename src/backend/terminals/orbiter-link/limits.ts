import { wireLimits } from '#common/orbiter/frames.ts'

/** Numbers that a caller may set for one connection. */
export interface ConnectionLimitOptions {
  /** For the connect and the handshake, each. */
  timeoutMs?: number
  /** For each write, send and answer. */
  operationTimeoutMs?: number
  /** For starting the hosted program; never shorter than an operation. */
  spawnTimeoutMs?: number
  /** For a whole replay, with the time that its handlers take. */
  replayTimeoutMs?: number
  maxFrameBytes?: number
  /** Of one JSON-RPC line. */
  maxRecordBytes?: number
  /** Of unread frames, and of lines that wait to be sent. */
  maxQueuedBytes?: number
  /** Reading pauses when this much is unread. Values above the default count as the default. */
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

/** Sends, unwritten terminal actions and unanswered ordered actions that may wait at once, each. */
export const maxWaitingActions = 256
/** Screen, text and process-list requests without an answer, each. */
export const maxRequestsInFlight = 64
export const maxWaitsInFlight = 256
/** Of typed input in one frame. */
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
