import { createPageValue } from '#ui/foundation/page-value.ts'

/** The version whose news are shown now. */
export const shownNotes = createPageValue<{ version: string } | null>(null)
