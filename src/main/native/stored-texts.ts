/*
 * Lets pages read and change two groups of stored settings, the onboarding keys and the local
 * preferences. Each call checks the key against its group before it touches the store, and
 * listings are filtered by the same rule. Reads come from the database, while changes go through
 * the settings writer.
 */
import { onboardingKeys } from '#common/settings/welcome-state.ts'
import { isPlainTextSetting } from '#contract/settings/plain-text.ts'
import { invalidPreferenceMessage, isLocalPreference, parsePreference } from '#contract/settings/preferences.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import type { NativeChannels } from './channels.ts'

/**
 * Counted in UTF-8 bytes, not characters; a value of exactly this size is still accepted.
 */
const maxOnboardingBytes = 16 * 1024

/** The settings of this computer that every window may use, also one that shows another machine's page. */
export function createStoredTextChannels({
  db,
  settingsWriter,
}: {
  db: Pick<AppDatabase, 'getSettings'>
  settingsWriter: Pick<SettingsWriter, 'set' | 'delete'>
}): NativeChannels {
  return {
    'native:onboarding:get-settings': () => db.getSettings().filter(({ key }) => onboardingKeys.includes(key)),
    'native:onboarding:set-setting': (_page, key, value) => {
      if (typeof key !== 'string' || !onboardingKeys.includes(key))
        throw new Error('Unsupported host onboarding setting')
      if (typeof value !== 'string' || Buffer.byteLength(value) > maxOnboardingBytes)
        throw new Error('Invalid host onboarding setting value')
      settingsWriter.set(key, value)
    },
    'native:preferences:get-all': () =>
      db
        .getSettings()
        .filter(({ key }) => isLocalPreference(key))
        .map(({ key, value }) => ({ key, value: isPlainTextSetting(key) ? JSON.stringify(value) : value })),
    'native:preferences:set': (_page, key, value) => {
      if (typeof key !== 'string' || !isLocalPreference(key)) throw new Error('Unsupported local preference')
      // A value that is no string counts as unparsable, so it ends in the same error as a wrong
      // one.
      const parsed = typeof value === 'string' ? parsePreference(key, value) : null
      if (!parsed) throw new Error(invalidPreferenceMessage(key, String(value)))
      // Pages always speak JSON text, but plain-text settings are stored bare: `"dark"` with
      // quotes is kept as `dark`, and `get-all` quotes it again.
      settingsWriter.set(key, isPlainTextSetting(key) ? String(parsed.value) : String(value))
    },
    'native:preferences:clear': (_page, key) => {
      if (typeof key !== 'string' || !isLocalPreference(key)) throw new Error('Unsupported local preference')
      settingsWriter.delete(key)
    },
  }
}
