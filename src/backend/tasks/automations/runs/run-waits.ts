import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'

/** Knows why queued runs can't start on this machine, for everybody who looks at them. */
export interface RunWaits {
  /** Notes what a run waits for. Without obstacles it no longer waits. */
  note(runId: string, obstacles: readonly LaunchObstacle[]): void
  of(runId: string): readonly LaunchObstacle[] | undefined
}

export function createRunWaits(events: Pick<BackendEventEmitter, 'emit'>): RunWaits {
  const waits = new Map<string, readonly LaunchObstacle[]>()
  let isTelling = false
  /** Announces changes, gathered for a moment, because hundreds of runs may begin to wait at once. */
  function tell(): void {
    if (isTelling) return
    isTelling = true
    queueMicrotask(() => {
      isTelling = false
      events.emit('automation-runs-changed', {})
    })
  }
  const textOf = (obstacles: readonly LaunchObstacle[] = []) => JSON.stringify(obstacles)
  return {
    note(runId, obstacles) {
      if (textOf(waits.get(runId)) === textOf(obstacles)) return
      if (obstacles.length > 0) waits.set(runId, obstacles)
      else waits.delete(runId)
      tell()
    },
    of: (runId) => waits.get(runId),
  }
}
