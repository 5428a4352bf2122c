const dayMs = 86_400_000

export interface MaintenanceTimer {
  /**
   * Starts the regular clean-up. To be called once every Orbiter that outlived the last back end has been taken over:
   * until then their files look unused.
   */
  startAfterRecovery(): void
  dispose(): void
}

export function createMaintenanceTimer({
  intervalMs = dayMs,
  collectGarbage,
  onError,
}: {
  intervalMs?: number
  collectGarbage: () => Promise<unknown>
  onError: (error: unknown) => void
}): MaintenanceTimer {
  if (!Number.isSafeInteger(intervalMs) || intervalMs <= 0) {
    throw new RangeError('runtime maintenance interval must be a positive safe integer')
  }
  let timer: NodeJS.Timeout | undefined
  let isDisposed = false
  let isRunning = false

  async function run() {
    if (isDisposed || isRunning) return
    isRunning = true
    try {
      await collectGarbage()
    } catch (err) {
      try {
        onError(err)
      } catch {
        // Who can't even hear of a failure must not end the back end with it.
      }
    } finally {
      isRunning = false
    }
  }

  return {
    startAfterRecovery() {
      if (isDisposed || timer) return
      timer = setInterval(() => void run(), intervalMs).unref()
      void run()
    },
    dispose() {
      isDisposed = true
      clearInterval(timer)
    },
  }
}
