/*
 * Builds the menu for a note's name: a section for renaming, which the caller's rename carries
 * out, and one for copying the note or its link through useNoteCopy. The rename section stays in
 * the list without items when renaming isn't possible, so callers get the same two section ids
 * either way.
 */
import { Copy, Link, TextCursorInput } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import type { ResourceRename } from '../actions/use-resource-rename.ts'
import { useNoteCopy } from './note-copy.ts'
import type { Note } from '#ui/work/notes/note-edits.ts'

/** What a note's name offers. */
export function useNoteNameMenu(note: Note, rename: ResourceRename): MenuSection[] {
  const t = useTranslation()
  // The two copy items are gated apart: copying the note follows disabled, copying the link
  // follows available.
  const { run, runLink, available, disabled } = useNoteCopy(note)
  return [
    {
      id: 'rename',
      items: rename.canRename
        ? [
            {
              id: 'rename-note',
              type: 'action',
              label: t('taskDetail.action.rename'),
              icon: TextCursorInput,
              handsOffFocus: true,
              onSelect: rename.start,
            },
          ]
        : [],
    },
    {
      id: 'copy',
      items: [
        {
          id: 'copy-note',
          type: 'action',
          label: t('taskDetail.note.copy'),
          icon: Copy,
          disabled,
          onSelect: () => void run(),
        },
        {
          id: 'copy-note-link',
          type: 'action',
          label: t('taskDetail.note.copyLink'),
          icon: Link,
          disabled: !available,
          onSelect: () => void runLink(),
        },
      ],
    },
  ]
}
