import type { AnyRouter } from '@tanstack/react-router'
import { leaveLauncherFor } from '#ui/foundation/launcher/launcher-state.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { hasTaskList, showsList, shownSearch } from './list-places.ts'

/** A task whose row the person asks for, until a list on screen has it. */
export const taskToReveal = createPageValue<string | null>(null)

/** Leads the person to a task's row, or to its group where that is folded. */
export function revealTaskOnDashboard(router: AnyRouter, taskId: string): void {
  const search = shownSearch(router)
  const isThere = search?.seg === 'tasks' && showsList(search)
  if (!isThere && !hasTaskList(router)) return void showTask(router, { taskId })
  taskToReveal.set(taskId)
  leaveLauncherFor()
  if (!isThere) void toPlace(router, 'dashboard', { to: '/dashboard', search: { seg: 'tasks' } }, { exactSearch: true })
}
