import type { OptionsRoom } from './options-room.ts'

/** Something was picked for the session that its preset, if it has one, doesn't say. */
export function markPresetEdited({ db, records }: OptionsRoom, id: string): void {
  const preset = db.getSessionMetadata(id)?.preset
  if (!preset || preset.edited) return
  db.updateSessionMetadata(id, { preset: { ...preset, edited: true } })
  records.broadcastSession(id)
}
