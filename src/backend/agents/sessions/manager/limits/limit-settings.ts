import type { limitFallbackModes } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

type Settings = Pick<AppDatabase, 'getSettingParsed'>

/** What the user wants of work that a usage limit cuts off. */
export function limitFallbackOf(db: Settings): (typeof limitFallbackModes)[number] {
  const { key, aliases, type, defaultValue } = settings['agents.limit-fallback']
  const stored = [key, ...aliases].map((name) => db.getSettingParsed(name)).find((value) => value !== undefined)
  if (stored === undefined) return defaultValue
  // What another version meant by its value is for the user to say.
  return type.values.find((mode) => mode === stored) ?? 'ask'
}

/** Whether a failed turn is tried again by itself. */
export const retriesFailedTurns = (db: Settings): boolean =>
  db.getSettingParsed(settings['agents.overload-retry'].key) !== false
