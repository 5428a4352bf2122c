import type { Gpu } from '#platform/services.ts'

/**
 * `fell-back`: it composes in hardware, after its GPU process was ended. `gave-up`: it does not, whatever was done.
 * `timed-out`: nobody knows.
 */
export type GpuOutcome = 'ok' | 'fell-back' | 'gave-up' | 'timed-out'

const killLimit = 2
const retryMs = 200

/**
 * Sees to it that windows are drawn in hardware. A GPU process that came up with Vulkan and without that is ended: the
 * next one may do better.
 */
export function checkGpuMode(
  gpu: Gpu,
  kill: (pid: number) => void = (pid) => void process.kill(pid, 'SIGKILL'),
  timeoutMs = 10_000,
): Promise<GpuOutcome> {
  const { promise, resolve } = Promise.withResolvers<GpuOutcome>()
  let kills = 0
  let limit: NodeJS.Timeout | undefined
  let retry: NodeJS.Timeout | undefined
  let isSettled = false

  const settle = (outcome: GpuOutcome) => {
    isSettled = true
    clearTimeout(limit)
    clearTimeout(retry)
    stopListening()
    resolve(outcome)
  }
  const look = async () => {
    const { vulkan, gpu_compositing: compositing } = await gpu.status()
    if (isSettled) return
    if (!vulkan.startsWith('enabled') || compositing.startsWith('enabled'))
      return settle(kills > 0 ? 'fell-back' : 'ok')
    if (kills === killLimit) return settle('gave-up')
    const found = (await gpu.processes()).find(({ type }) => type.toLowerCase() === 'gpu')
    if (isSettled) return
    if (!found) {
      retry = setTimeout(lookQuietly, retryMs)
      return
    }
    kills++
    try {
      kill(found.pid)
    } catch {
      // It ended by itself.
    }
  }
  // Without an answer the time runs out.
  const lookQuietly = () => void look().catch(() => {})
  const restartLimit = () => {
    clearTimeout(limit)
    limit = setTimeout(() => settle(kills > 0 ? 'gave-up' : 'timed-out'), timeoutMs)
  }

  restartLimit()
  const stopListening = gpu.onInfo(() => {
    restartLimit()
    clearTimeout(retry)
    lookQuietly()
  })
  return promise
}
