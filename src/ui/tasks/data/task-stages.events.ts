/*
 * Passes the rows of a stage event on to the query cache's updater.
 */
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { applyTaskStageUpdates } from './task-stages.ts'

export default (({ queryClient }) => ({
  'task-stages-changed': (rows) => applyTaskStageUpdates(queryClient, rows),
})) satisfies EventSlot
