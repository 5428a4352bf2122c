import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'

/** The task that the person is about to put on hold until a time of their own. */
export const taskToHold = createPageValue<TaskSummary | null>(null)

export const openHoldTimeDialog = (task: TaskSummary): void => taskToHold.set(task)
