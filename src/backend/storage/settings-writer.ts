import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { AppDatabase } from './app-database.ts'

/** Changes settings and announces the changes. A write past it would leave pages with the old values. */
export interface SettingsWriter {
  set(key: string, text: string): void
  delete(key: string): void
  /**
   * Makes several changes in one transaction and one announcement. `hasChanged` looks at what `change` answered;
   * without it the change is always announced.
   */
  update<Result>(change: (db: AppDatabase) => Result, hasChanged?: (result: Result) => boolean): Result
}

export function createSettingsWriter({ db, events }: { db: AppDatabase; events: BackendEventEmitter }): SettingsWriter {
  const writer: SettingsWriter = {
    set: (key, text) => writer.update(() => db.setSetting(key, text)),
    delete: (key) =>
      void writer.update(
        () => db.deleteSetting(key),
        (deleted) => deleted > 0,
      ),
    update(change, hasChanged = () => true) {
      const result = db.transaction(() => change(db))
      // All of them, so that a setting that is gone can be told from one that is the same.
      if (hasChanged(result)) db.afterCommit(() => events.emit('settings-changed', db.getSettings()))
      return result
    },
  }
  return writer
}
