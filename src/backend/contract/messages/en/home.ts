import type { MessageCatalog } from '../catalog.ts'

/** The first page: what is to be done, and what there is. */
export const home = {
  'home.archived': 'Archived ({count})',
  'home.archivedSessions': 'Archived sessions without a task',
  'home.archivedTasks': 'Archived tasks',
  'home.back': 'Back to all tasks',
  'home.gone': 'It may have been deleted in another window.',
  'home.noArchivedSessions': 'No session is archived.',
  'home.noSessions': 'All sessions belong to tasks.',
  'home.noTasks': 'Your tasks will be listed here. Write above what is to be done.',
  'home.notStarted': 'Not started',
  'home.nothingArchivedFound': 'No archived task has these words.',
  'home.nothingFoundSoFar': 'Nothing was found, but not everything could be searched.',
  'home.onlyArchivedFound': 'Only archived tasks have these words.',
  'home.restore': 'Restore',
  'home.sessionMenu': 'Session actions',
  'home.sessions': 'Sessions without a task',
  'home.showMore': 'Show more',
  'home.tasks': 'Tasks',
  'home.title': 'Start or continue a task',
} as const satisfies MessageCatalog
