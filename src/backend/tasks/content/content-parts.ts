import type { Telemetry } from '#contract/usage-events.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'

/** The parts of the back end that are needed to change a task's notes, files and links. */
export interface ContentParts {
  db: AppDatabase
  events: BackendEventEmitter
  telemetry: Telemetry | undefined
}

/** Who makes a change. An empty source is the person. */
export type ChangeSource = Provenance

export const userChange: ChangeSource = { addedBy: 'user' }
