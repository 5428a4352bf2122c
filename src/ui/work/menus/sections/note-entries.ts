/*
 * Builds a note's entries for saving it to a file, copying its text and copying its link. While
 * the content is missing, the save and text entries are disabled rather than removed, and the link
 * can still be copied.
 */
import { Copy, Download, Link } from 'lucide-react'
import type { NoteResource } from '#common/tasks/task-resources.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { entriesOf, type MenuEntry } from '../menu-section.ts'

interface NoteCallbacks {
  onSaveNote?: ((note: NoteResource, content: string) => void) | undefined
  /** The note's text; missing while it is being read. */
  content: string | undefined
  link: string
}

export function noteMenuEntries(
  t: Translator,
  note: NoteResource,
  { onSaveNote, content = '', link }: NoteCallbacks,
): { openExt: MenuEntry[]; copy: MenuEntry[] } {
  // Missing content takes the default above, which is the very value tested here, so `undefined`
  // disables both entries that need the text.
  const disabled = content === ''
  return {
    openExt: entriesOf(
      onSaveNote && {
        id: 'save-note-file',
        type: 'action',
        label: t('files.saveAs'),
        icon: Download,
        disabled,
        onSelect: () => onSaveNote(note, content),
      },
    ),
    copy: [
      {
        id: 'copy-note',
        type: 'copy',
        label: t('taskDetail.note.copy'),
        icon: Copy,
        disabled,
        text: () => content,
      },
      {
        id: 'copy-note-link',
        type: 'copy',
        label: t('taskDetail.note.copyLink'),
        icon: Link,
        text: () => link,
      },
    ],
  }
}
