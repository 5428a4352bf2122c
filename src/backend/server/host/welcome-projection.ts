import { randomUUID } from 'node:crypto'
import { isRecord, textOf } from '#common/json/read.ts'
import {
  readWelcomeState,
  seenGuidesKey,
  writeWelcomeState,
  type WelcomeState,
} from '#common/settings/welcome-state.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'

/**
 * The setting with this data folder's own id. It differs from all others, also from that of a folder with the same path
 * on another machine.
 */
const daemonIdKey = 'server.daemonId'

/**
 * Takes over which introductions a desktop has shown to its person, so that the pages of this back end don't show them
 * again.
 */
export function mergeWelcomeProjection(settingsWriter: SettingsWriter, projection: WelcomeState) {
  const { answer } = settingsWriter.update(
    (db) => {
      const daemonId = textOf(db.getSettingParsed(daemonIdKey)) ?? randomUUID()
      db.setSetting(daemonIdKey, JSON.stringify(daemonId))
      const rows = db.getSettings()
      // Guides in another form are a newer version's, and a merge would overwrite them.
      const projectionAccepted = isRecord(db.getSettingParsed(seenGuidesKey) ?? {})
      const merged = projectionAccepted ? writeWelcomeState(rows, projection) : rows
      const changed = merged.filter((row, at) => row.value !== rows[at]?.value)
      for (const { key, value } of changed) db.setSetting(key, value)
      return { changed, answer: { daemonId, projectionAccepted, legacyProjection: readWelcomeState(rows) } }
    },
    ({ changed }) => changed.length > 0,
  )
  return answer
}
