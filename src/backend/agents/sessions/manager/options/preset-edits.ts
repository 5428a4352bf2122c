import type { OptionsRoom } from './options-room.ts'

/** Marks the session's preset as edited, because something was picked that the preset doesn't say. */
export function markPresetEdited({ db, records }: OptionsRoom, id: string): void {
  const preset = db.getSessionMetadata(id)?.preset
  if (!preset || preset.edited) return
  db.updateSessionMetadata(id, { preset: { ...preset, edited: true } })
  records.broadcastSession(id)
}
