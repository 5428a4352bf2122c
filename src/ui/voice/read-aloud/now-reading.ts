import { createPageValue } from '#ui/foundation/page-value.ts'

/** What this window reads aloud; null when it is silent. */
export const nowReading = createPageValue<{ sessionId: string; stop: () => void } | null>(null)

/** The session whose new replies are read as they come. */
export const continuousSession = createPageValue<string | null>(null)
