import { monitorEventLoopDelay, performance as nodePerformance } from 'node:perf_hooks'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { toTenths } from './start-marks.ts'

type Histogram = Pick<
  ReturnType<typeof monitorEventLoopDelay>,
  'enable' | 'disable' | 'reset' | 'percentile' | 'max' | 'count'
>

const budgetP99Ms = 16
const budgetMaxMs = 100
const warnAtMs = 50
/** How often the steady monitor samples. Each sample wakes the process, so it takes few. */
const steadyResolutionMs = 20

const startup = { resolutionMs: 10, tickMs: 2_000, lastsMs: 30_000, warnAtMs: 75 }

/** The histogram counts the time between two samples, of which its resolution is no delay. */
const toDelayMs = (nanoseconds: number, resolutionMs: number) => toTenths(Math.max(0, nanoseconds / 1e6 - resolutionMs))

export interface EventLoopWatchOptions {
  logger: ScopedLogger
  /** Which process measures. */
  role: string
  windowMs?: number
  createHistogram?: (options: { resolution: number }) => Histogram
  cpuUsage?: () => NodeJS.CpuUsage
  /** Since the call before; nothing where it can't be measured. */
  utilization?: () => number | undefined
  now?: () => number
}

function createUtilization() {
  let last = nodePerformance.eventLoopUtilization()
  return () => {
    const before = last
    last = nodePerformance.eventLoopUtilization()
    return nodePerformance.eventLoopUtilization(last, before).utilization
  }
}

/**
 * Logs how long the event loop kept others waiting, which serves every window and the whole back end. Answers how to
 * stop.
 */
export function watchEventLoopDelay(options: EventLoopWatchOptions): () => void {
  const { logger, role, windowMs: periodMs = 10_000, createHistogram = monitorEventLoopDelay } = options
  const {
    cpuUsage = () => process.cpuUsage(),
    utilization = createUtilization(),
    now = () => performance.now(),
  } = options
  const readClocks = () => {
    const { user, system } = cpuUsage()
    return { at: now(), cpuMicros: user + system }
  }
  const histogram = createHistogram({ resolution: steadyResolutionMs })
  histogram.enable()
  let last = readClocks()

  const timer = setInterval(() => {
    const before = last
    last = readClocks()
    const windowMs = Math.max(1, Math.round(last.at - before.at))
    const cpuMs = Math.round((last.cpuMicros - before.cpuMicros) / 1000)
    const delayOf = (nanoseconds: number) => toDelayMs(nanoseconds, steadyResolutionMs)
    const [p99Ms, maxMs] = [delayOf(histogram.percentile(99)), delayOf(histogram.max)]
    const elu = utilization()
    const record = {
      role,
      windowMs,
      samples: histogram.count,
      p50Ms: delayOf(histogram.percentile(50)),
      p99Ms,
      maxMs,
      cpuMs,
      cpuPct: toTenths((cpuMs / windowMs) * 100),
      budgetP99Ms,
      budgetMaxMs,
      p99OverBudget: p99Ms >= budgetP99Ms,
      maxOverBudget: maxMs >= budgetMaxMs,
      ...(Number.isFinite(elu) && { elu: Math.round(elu! * 1000) / 1000 }),
    }
    histogram.reset()
    logger.child('perf')[maxMs >= warnAtMs ? 'warn' : 'info']('event loop delay', record)
  }, periodMs).unref()

  return () => {
    clearInterval(timer)
    histogram.disable()
  }
}

/** Looks more closely during the first half minute. Answers how to stop before that. */
export function watchStartupEventLoop(
  logger: ScopedLogger,
  histogram: Histogram = monitorEventLoopDelay({ resolution: startup.resolutionMs }),
): () => void {
  const startedAt = performance.now()
  histogram.enable()
  const stop = () => {
    clearInterval(timer)
    histogram.disable()
  }
  const timer = setInterval(() => {
    const elapsedMs = Math.round(performance.now() - startedAt)
    const maxMs = toDelayMs(histogram.max, startup.resolutionMs)
    const p99Ms = toDelayMs(histogram.percentile(99), startup.resolutionMs)
    if (maxMs >= startup.warnAtMs) {
      logger.child('perf').warn('main event loop delay during startup', { elapsedMs, maxMs, p99Ms })
    }
    histogram.reset()
    if (elapsedMs > startup.lastsMs) stop()
  }, startup.tickMs).unref()
  return stop
}
