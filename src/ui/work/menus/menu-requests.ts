import type { TaskGroup } from '#common/tasks/organising.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import type { TaskGroupTarget } from '../tasks/task-group-dialog.tsx'

/**
 * A form or question that a menu item opens. It is drawn elsewhere, because the menu and its row may be gone by then.
 */
export type MenuRequest =
  | {
      kind: 'group'
      target: TaskGroupTarget
      /** Finds the row or heading beside which the form opens. */
      anchor: () => Element | null
    }
  | { kind: 'delete-group'; group: TaskGroup }
  | { kind: 'share'; taskId: string }
  | { kind: 'rename'; task: Pick<TaskSummary, 'id' | 'name'> }
  | { kind: 'archive' | 'delete'; tasks: readonly TaskSummary[] }

export const menuRequest = createPageValue<MenuRequest | null>(null)

export const groupHeading = (groupId: string) => (): Element | null =>
  document.querySelector(`[data-own]:has([data-task-group-menu="${CSS.escape(groupId)}"])`)
export const taskCard = (taskId: string) => (): Element | null =>
  document.querySelector(`[data-stage-card="${CSS.escape(taskId)}"]`)
