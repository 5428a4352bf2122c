/*
 * Gives a menu or button what it needs to copy a note's text or its link, with a label that
 * changes once something is copied.
 */
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { useCopiedFlag } from '#ui/components/primitives/clipboard/use-copied-flag.ts'
import { useOutsideLink } from '#ui/foundation/links/use-outside-link.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { Note } from '#ui/work/notes/note-edits.ts'

/** Copies what a note says, or the link that leads to it. */
export function useNoteCopy({ id, content }: Pick<Note, 'id' | 'content'>) {
  const t = useTranslation()
  const linkTo = useOutsideLink()
  const { copied, available, copy } = useCopiedFlag()
  const announced = async (text: string) => {
    // Spoken only if the copy succeeded.
    if (await copy(text)) announceText(t('taskDetail.note.copied'))
  }
  // `disabled` concerns the text: an empty note has nothing to copy, but its link can still be
  // used.
  return {
    run: () => announced(content),
    runLink: () => announced(linkTo('note', id)),
    available,
    disabled: !available || content === '',
    label: t(copied ? 'taskDetail.note.copied' : 'contextMenu.copy'),
  }
}
