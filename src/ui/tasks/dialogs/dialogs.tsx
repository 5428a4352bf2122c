import { late } from '#ui/foundation/start/lazy-module.tsx'

/** The dialogs of a task. The code of each is loaded when it is first shown, so show one only while it is open. */

export const AddResourceDialog = late(() => import('./add/add-resource-dialog.tsx'), 'AddResourceDialog')
export const ShareTaskDialog = late(() => import('./sharing/share-task-dialog.tsx'), 'ShareTaskDialog')
export const TaskCleanupDialog = late(() => import('./cleanup/task-cleanup-dialog.tsx'), 'TaskCleanupDialog')
export const TaskGroupDialog = late(() => import('#ui/work/tasks/task-group-dialog.tsx'), 'TaskGroupDialog')
export const TaskGroupForm = late(() => import('#ui/work/tasks/task-group-dialog.tsx'), 'TaskGroupForm')
