import { createDraftsTable } from './drafts-database.ts'
import { LocalDrafts } from './local-drafts.ts'
import { TaskDraftSync } from './task-draft-sync.ts'

/** The task drafts of this page. `task-drafts.events.ts` joins them to the back end. */
export const taskDrafts = new TaskDraftSync(
  new LocalDrafts({ drafts: createDraftsTable('taskDrafts'), indexes: createDraftsTable('taskDraftIndexes') }),
)
void taskDrafts.load()
