import type { ShellReturnWatch } from '#backend/terminals/pty/program-status/registry.ts'
import type { ForegroundReading } from './foreground-job.ts'

const defaultIntervalMs = 2000
/**
 * How many readings in a row must find the shell in front. Between two jobs of one command line, it is there for a
 * moment, too.
 */
const readingsNeeded = 2

/** Calls back when a shell is in front of its terminal again. */
export function watchShellReturn({
  intervalMs = defaultIntervalMs,
  readForeground,
  onShellReturned,
}: {
  intervalMs?: number
  readForeground: () => Promise<ForegroundReading>
  onShellReturned: () => void
}): ShellReturnWatch {
  let state: 'idle' | 'polling' | 'stopped' = 'idle'
  /** Counts the questions, so that answers to earlier ones are ignored. */
  let generation = 0
  let shellReadings = 0
  let timer: NodeJS.Timeout | undefined

  function poll() {
    timer = setTimeout(async () => {
      timer = undefined
      const askedIn = generation
      const reading = await readForeground().catch(() => 'unknown' as const)
      if (askedIn === generation) {
        shellReadings = reading === 'shell' ? shellReadings + 1 : 0
        if (shellReadings === readingsNeeded) {
          shellReadings = 0
          onShellReturned()
        }
      }
      if (state === 'polling' && !timer) poll()
    }, intervalMs)
    timer.unref()
  }

  function rest(next: 'idle' | 'stopped') {
    state = next
    generation += 1
    shellReadings = 0
    clearTimeout(timer)
    timer = undefined
  }

  return {
    sync(active, restart) {
      if (state === 'stopped') return
      if (!active) return rest('idle')
      if (restart) {
        shellReadings = 0
        generation += 1
      }
      if (state === 'polling') return
      state = 'polling'
      poll()
    },
    stop: () => rest('stopped'),
  }
}
