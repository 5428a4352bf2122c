import { createPageValue } from '#ui/foundation/page-value.ts'

/** The person looks at what they have put away. Whoever asks for the dashboard, or for a tab, sees what needs them. */
export const archivedShown = createPageValue(false)
