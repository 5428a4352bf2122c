/*
 * Decides by the first shown window whether the GPU route may be used again, and writes that to
 * the verdict file. The pending record is marked as opening and a watchdog is armed; once the
 * window has loaded, it is captured until an image has content or time runs out. A painted window
 * is then weighed with the GPU outcome, while a blank one turns the route off and ends the
 * program, after a relaunch if one was given. The returned function ends both the waiting and the
 * watchdog.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { GpuOutcome } from './gpu-mode.ts'
import { changeOwnPendingRecord, writeGpuVerdict, type GpuRecord, type GpuVerdict } from './gpu-verdict.ts'
import { startGpuWatchdog, type Relaunch } from './watchdog.ts'

export interface FirstPaintOptions {
  app: Pick<Shell['app'], 'relaunch' | 'quit'>
  gpu: NonNullable<Shell['gpu']>
  onWindowCreated: Shell['onWindowCreated']
  verdict: GpuVerdict
  version: string
  outcome: Promise<GpuOutcome>
  relaunch?: Relaunch | undefined
  log: ScopedLogger
  probe?: { deadlineMs: number; pauseMs: number }
}

/**
 * The watchdog is disarmed after a minute even if no window was judged. With the default probe, a
 * window gets ten seconds and at most about 40 captures, one every 250 ms.
 */
const watchdogPeriodMs = 60_000
const defaultProbe = { deadlineMs: 10_000, pauseMs: 250 }

/** Watches how the first window comes up, and notes whether later launches may use this route. Answers how to stop. */
export function judgeFirstPaint(options: FirstPaintOptions): () => void {
  const { app, gpu, onWindowCreated, verdict, version, outcome, relaunch, log, probe = defaultProbe } = options
  // Must precede the first window: a launch that dies from here on leaves a record that says it
  // was opening, which the next claim can tell from one that ended earlier.
  changeOwnPendingRecord(verdict, (record) => ({ ...record, opening: true }))

  let disarm: (() => void) | undefined
  try {
    disarm = startGpuWatchdog({
      verdict,
      hungRecord: { state: 'off', runtime: version, reason: 'hung' },
      relaunch,
      onError: (err) => log.warn('WebGPU watchdog stopped', { err }),
      askBrowser: () => gpu.processes(),
    })
  } catch (err) {
    log.warn('WebGPU watchdog stopped', { err })
  }
  const disarmTimer = setTimeout(() => disarm?.(), watchdogPeriodMs).unref()

  let isStopped = false
  const stop = () => {
    isStopped = true
    stopWaiting()
    clearTimeout(disarmTimer)
    disarm?.()
  }
  const judge = async (window: ShellWindow) => {
    const hasPainted = await probePaint(window, probe)
    if (isStopped) return
    // Judging happens once. The watchdog is disarmed before the verdict is written, so it cannot
    // add a hung record afterwards.
    stop()
    if (hasPainted === undefined) return
    if (hasPainted) {
      writeGpuVerdict(verdict, judgePainted(await outcome, version))
      return
    }
    // Written before the relaunch, so that the new process finds the route turned off.
    writeGpuVerdict(verdict, { state: 'off', runtime: version, reason: 'no-paint' })
    log.warn('the first window loaded but never painted with WebGPU on; restarting without it', {
      relaunch: relaunch !== undefined,
    })
    try {
      if (relaunch) app.relaunch(relaunch)
    } catch (err) {
      log.error('relaunch without WebGPU failed to start', { err })
    }
    // Reached also when there is nothing to relaunch or the relaunch threw.
    app.quit()
  }

  const stopWaiting = onFirstShownWindow(onWindowCreated, (window) => {
    const stopListening = window.page.on('loaded', () => {
      stopListening()
      void judge(window)
    })
  })
  return stop
}

/** Finds the first window that is shown. Those that are held back paint nothing, and say nothing about the others. */
function onFirstShownWindow(onWindowCreated: Shell['onWindowCreated'], found: (window: ShellWindow) => void) {
  const stops: (() => void)[] = []
  // `splice` empties the list before the calls, so stopping twice does no harm.
  const stop = () => stops.splice(0).forEach((each) => each())
  const take = (window: ShellWindow) => {
    // An empty list means a window was already taken or the wait was stopped, so a late `show` is
    // ignored.
    if (stops.length === 0) return
    stop()
    found(window)
  }
  stops.push(
    onWindowCreated((window) => {
      if (window.visible) take(window)
      else stops.push(window.on('show', () => take(window)))
    }),
  )
  return stop
}

/** Undecided when the window goes before it tells. */
async function probePaint(
  { page }: ShellWindow,
  { deadlineMs, pauseMs }: { deadlineMs: number; pauseMs: number },
): Promise<boolean | undefined> {
  const { promise: isLate, resolve } = Promise.withResolvers<'late'>()
  const timer = setTimeout(resolve, deadlineMs, 'late')
  try {
    for (;;) {
      if (page.destroyed) return undefined
      // A failed capture counts as an empty image and is tried again. The race keeps a capture
      // that never answers from holding up the deadline.
      const image = await Promise.race([page.capture().catch(() => ({ empty: true })), isLate])
      if (page.destroyed) return undefined
      if (image === 'late') return false
      if (!image.empty) return true
      // The deadline also cuts the pause short; the next round then sees it, unless its capture
      // settles first.
      await Promise.race([new Promise((next) => setTimeout(next, pauseMs)), isLate])
    }
  } finally {
    clearTimeout(timer)
  }
}

/** A window that only paints without its hardware gains nothing from the route. */
const judgePainted = (outcome: GpuOutcome, runtime: string): GpuRecord =>
  outcome === 'ok' || outcome === 'timed-out' ? { state: 'on', runtime } : { state: 'off', runtime, reason: 'software' }
