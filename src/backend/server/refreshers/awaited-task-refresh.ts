import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { TaskStageReport } from '#common/tasks/task-stages.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { LinkServices } from '../tasks/link-services.ts'
import type { RefreshJob } from './refresher.ts'

const maxTasksAtOnce = 8

/** Reads the tasks for which held tasks wait, so that a merge marks them as done even while no page is open. */
export function createAwaitedTaskRefreshJob({
  db,
  links,
  reportStages,
  logger,
}: {
  db: AppDatabase
  links: Pick<LinkServices['links'], 'refresher' | 'observeTaskStage'>
  reportStages: (reports: readonly TaskStageReport[]) => void
  logger: ScopedLogger
}): RefreshJob {
  const listAwaited = () =>
    new Set(db.listWakeHolds().flatMap(({ wake }) => (wake.on === 'task-done' ? wake.taskId : [])))

  return {
    name: 'awaited-task-refresh',
    intervalMs: 60_000,
    standing: () => listAwaited().size > 0,
    async run(context) {
      // One after another, those of a silent host would keep all others waiting for minutes.
      await mapSettledWithConcurrency([...listAwaited()], maxTasksAtOnce, async (taskId) => {
        try {
          await links.refresher.refreshNow(taskId, { reason: 'awaited', parts: 'all', bypassFloor: true })
          const report = context.disposed() ? undefined : await links.observeTaskStage(taskId)
          if (report && !context.disposed()) reportStages([report])
        } catch (err) {
          if (!context.disposed()) logger.warn('failed to read the stage of an awaited task', { taskId, err })
        }
      })
    },
  }
}
