import type { MessageCatalog } from '../catalog.ts'

/** The titles of notices that a change of a task has failed. */
export const taskAction = {
  'taskAction.failed.add': 'Unable to add it to the task',
  'taskAction.failed.addWorktree': 'Unable to add the worktree',
  'taskAction.failed.adopt': 'Unable to make a task of the conversation',
  'taskAction.failed.archive': 'Unable to archive the task',
  'taskAction.failed.delete': 'Unable to delete the task',
  'taskAction.failed.group': 'Unable to change the group',
  'taskAction.failed.refreshLinks': 'Unable to refresh the links',
  'taskAction.failed.remove': 'Unable to remove it from the task',
  'taskAction.failed.rename': 'Unable to rename it',
  'taskAction.failed.resources': 'Unable to change the task’s resources',
  'taskAction.failed.restore': 'Unable to restore the task',
  'taskAction.failed.restoreNote': 'Unable to restore the note',
  'taskAction.failed.saveNote': 'Unable to save the note',
  'taskAction.failed.stage': 'Unable to change the stage',
  'taskAction.failed.startSession': 'Unable to start the session',
  'taskAction.failed.update': 'Unable to save the task',
  'taskLinkRefresh.rateLimited': 'No more requests to {providers} are possible for now. Try again in {time}.',
} as const satisfies MessageCatalog
