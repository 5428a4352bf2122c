import { createPageValue } from '#ui/foundation/page-value.ts'

interface NowReading {
  sessionId: string
  /** False until the first sound, while the voice is being loaded. */
  isHeard: boolean
  stop: () => void
}

/** What this window reads aloud; null when it is silent. */
export const nowReading = createPageValue<NowReading | null>(null)
