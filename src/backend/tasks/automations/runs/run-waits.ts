import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'

/** What keeps the agents of queued runs from starting on this machine, for whoever looks at the runs. */
export interface RunWaits {
  /** Without obstacles, the run no longer waits. */
  note(runId: string, obstacles: readonly LaunchObstacle[]): void
  of(runId: string): readonly LaunchObstacle[] | undefined
}

export function createRunWaits(events: Pick<BackendEventEmitter, 'emit'>): RunWaits {
  const waits = new Map<string, readonly LaunchObstacle[]>()
  let isTelling = false
  /** Hundreds of runs may begin to wait in one moment. */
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
