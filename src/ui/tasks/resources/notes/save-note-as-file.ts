import { saveBlob } from '#ui/foundation/host/save-blob.ts'

/** Some systems take none of these in a name. */
const unusable = /[\\/:*?"<>|\p{Cc}]+/gu

/** Saves a note where the person says. Rejects when that fails. */
export function saveNoteAsFile(title: string, content: string): Promise<unknown> {
  const name = title.replace(unusable, ' ').trim().replace(/\.+$/, '') || 'note'
  return saveBlob(/\.md$/i.test(name) ? name : `${name}.md`, new Blob([content], { type: 'text/markdown' }))
}
