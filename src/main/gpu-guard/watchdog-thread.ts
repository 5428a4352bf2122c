import { spawn } from 'node:child_process'
import { workerData } from 'node:worker_threads'
import { writeGpuVerdict } from './gpu-verdict.ts'
import { slots, type WatchdogData } from './watchdog.ts'

const { shared, verdict, hungRecord, relaunch, stallMs, tickMs } = workerData as WatchdogData
const state = new Int32Array(shared)
let lastBeat = -1
let movedAt = performance.now()

const timer = setInterval(() => {
  if (Atomics.load(state, slots.armed) === 0) return clearInterval(timer)
  const beat = Atomics.load(state, slots.heartbeat)
  if (beat !== lastBeat) {
    lastBeat = beat
    movedAt = performance.now()
  }
  if (performance.now() - movedAt < stallMs) return
  clearInterval(timer)
  writeGpuVerdict(verdict, hungRecord)
  if (!relaunch) return
  spawn(relaunch.path, relaunch.args, { detached: true, stdio: 'ignore' }).unref()
  // The next one waits until this one has let go of the profile, which it would never do by itself.
  process.kill(process.pid, 'SIGKILL')
}, tickMs)
