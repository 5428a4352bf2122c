import inspector from 'node:inspector'
import { Worker } from 'node:worker_threads'
import { entryFile } from '#backend/foundation/entries.ts'
import type { GpuRecord, GpuVerdict } from './gpu-verdict.ts'

/** How to start this program once more. */
export interface Relaunch {
  path: string
  args: string[]
}

/** Two numbers that both threads see. */
export const slots = { armed: 0, heartbeat: 1 } as const

export interface WatchdogData {
  shared: SharedArrayBuffer
  verdict: GpuVerdict
  hungRecord: GpuRecord
  relaunch?: Relaunch | undefined
  stallMs: number
  tickMs: number
}

export interface GpuWatchdogOptions {
  verdict: GpuVerdict
  hungRecord: GpuRecord
  relaunch?: Relaunch | undefined
  onError: (err: unknown) => void
  stallMs?: number
  /** Answers while windows can be shown. What hangs with the GPU is the browser, not this thread. */
  askBrowser: () => Promise<unknown>
}

const defaultStallMs = 20_000
const tickMs = 500

/** Watches from another thread whether windows still open. A person who debugs this one stops it for as long as they like. */
export function startGpuWatchdog(options: GpuWatchdogOptions): (() => void) | undefined {
  if (inspector.url()) return undefined
  const { verdict, hungRecord, relaunch, onError, stallMs = defaultStallMs, askBrowser } = options
  const shared = new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT)
  const state = new Int32Array(shared)
  Atomics.store(state, slots.armed, 1)
  const workerData: WatchdogData = { shared, verdict, hungRecord, relaunch, stallMs, tickMs }
  const worker = new Worker(entryFile('gpu-watchdog'), { workerData })
  worker.unref()
  worker.on('error', onError)

  let isAsking = false
  const ticks = setInterval(() => {
    if (isAsking) return
    isAsking = true
    void askBrowser()
      .then(() => Atomics.add(state, slots.heartbeat, 1))
      .catch(onError)
      .finally(() => (isAsking = false))
  }, tickMs).unref()
  return () => {
    clearInterval(ticks)
    Atomics.store(state, slots.armed, 0)
  }
}
