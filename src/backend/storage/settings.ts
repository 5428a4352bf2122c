import { eraseOldBytes } from './erase-old-bytes.ts'
import type { TableContext } from './table-context.ts'

export type SettingRow = { key: string; value: string }

/**
 * The prefix of keys for runs of native hooks, which are kept among the settings. Their values can open sealed
 * requests, so no list of settings contains them.
 */
export const nativeHookRunPrefix = 'hooks.nativeRun.'

/** The profile's settings as texts. The settings catalogue defines which keys exist and what their values mean. */
export interface SettingsStore {
  getSettings(): SettingRow[]
  getSetting(key: string): string | undefined
  /** The value, parsed as JSON; undefined when there is none or it is no JSON. */
  getSettingParsed(key: string): unknown
  setSetting(key: string, value: string): void
  /**
   * Replaces a value that holds a secret so that its old bytes leave the file and the journal. False when another
   * connection still reads the journal: the old value may then stay there until a later checkpoint.
   */
  replaceSecretSetting(key: string, value: string): boolean
  deleteSetting(key: string): number
  /**
   * The settings whose key begins with the prefix, whatever the case of ASCII letters. A caller who needs the exact
   * prefix must filter again.
   */
  getSettingsByPrefix(prefix: string): SettingRow[]
  /** @uncalled */
  deleteSettingsByPrefix(prefix: string): number
}

export function createSettingsStore({ db }: TableContext): SettingsStore {
  const selectAll = db.prepare<SettingRow>('SELECT key, value FROM settings')
  const selectOne = db.prepare<SettingRow>('SELECT key, value FROM settings WHERE key = ?')
  const upsert = db.prepare(
    'INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
  )
  const deleteOne = db.prepare('DELETE FROM settings WHERE key = ?')
  const selectByPrefix = db.prepare<SettingRow>(`SELECT key, value FROM settings WHERE key LIKE ? ESCAPE '\\'`)
  // Another family's keys may differ only in case, so a deletion takes the exact prefix.
  const deleteByPrefix = db.prepare('DELETE FROM settings WHERE substr(key, 1, length(?1)) = ?1')

  const getSetting = (key: string) => selectOne.get(key)?.value

  return {
    getSettings: () => selectAll.all().filter(({ key }) => !key.startsWith(nativeHookRunPrefix)),
    getSetting,
    getSettingParsed(key) {
      try {
        return JSON.parse(getSetting(key) ?? '')
      } catch {
        return undefined
      }
    },
    setSetting: (key, value) => void upsert.run(key, value),
    replaceSecretSetting: (key, value) => eraseOldBytes(db, () => upsert.run(key, value)),
    deleteSetting: (key) => deleteOne.run(key).changes,
    getSettingsByPrefix: (prefix) => selectByPrefix.all(`${prefix.replace(/[\\%_]/g, '\\$&')}%`),
    deleteSettingsByPrefix: (prefix) => deleteByPrefix.run(prefix).changes,
  }
}
