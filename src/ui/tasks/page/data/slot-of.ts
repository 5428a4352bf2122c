/*
 * Maps a selection to its workspace slot by its kind, and looks into the resources only to tell
 * worktrees from the rest.
 */
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { TaskSelection, TaskSlot } from '#ui/work/tasks/selection.ts'

/** In which slot of the workspace something is shown. */
export function slotOfSelection(
  selection: TaskSelection,
  resources: readonly Pick<TaskResourceRecord, 'id' | 'kind'>[] = [],
): TaskSlot {
  switch (selection.kind) {
    case 'session':
    case 'session-preview':
      return 'chat'
    case 'terminal':
      return 'terminal'
    case 'branch-pr':
      return 'resource'
    case 'resource':
      // An id that is not listed, as with the default empty list, falls to `resource`.
      return resources.find(({ id }) => id === selection.resourceId)?.kind === 'worktree' ? 'worktree' : 'resource'
  }
}
