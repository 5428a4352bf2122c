import type { UsageEventData, UsageEventName } from '#contract/usage-events.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'

/** The parts of the back end that are needed to change a task's notes, files and links. */
export interface ContentParts {
  db: AppDatabase
  events: BackendEventEmitter
  telemetry: { track(event: UsageEventName, data: UsageEventData): void }
}

/** Who makes a change. An empty source is the person. */
export type ChangeSource = Provenance

export const userChange: ChangeSource = { addedBy: 'user' }
