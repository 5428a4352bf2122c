import { useCallback, useMemo } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNoteTitles } from '#ui/session/cards/use-note-titles.ts'

/**
 * Answers the title of the note that a comment is about, because its path is only an id. Undefined for comments on
 * files.
 */
export function useNoteLabels(items: readonly ReviewItem[]): (item: ReviewItem) => string | undefined {
  const t = useTranslation()
  const noteIds = useMemo(() => [...new Set(items.flatMap(({ note }) => note?.noteId ?? []))], [items])
  const titles = useNoteTitles(noteIds)
  return useCallback(
    ({ note }) => note && (titles.get(note.noteId) ?? t('taskDetail.resource.untitledNote')),
    [titles, t],
  )
}
