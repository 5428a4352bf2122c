import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import type { ContinuousReadAloud } from '../status/continuous-read-aloud-toggle.tsx'
import { nowReading } from '#ui/voice/read-aloud/now-reading.ts'

export const ContinuousReader = trackLazyResidency(() => import('./continuous-reader.tsx'), 'ContinuousReader')

/** The id of the session whose new replies are read aloud. */
export const continuousSession = createPageValue<string | null>(null)
/** The session to read, while the reader's code is still being loaded. */
let wanted: string | null = null

/** Switches the reading of a session's new replies on and off. */
export const continuousReadAloud: ContinuousReadAloud = {
  subscribe: continuousSession.subscribe,
  sessionId: continuousSession.read,
  start(sessionId) {
    wanted = sessionId
    // Reading shows as on only once the reader can listen: a reply that came before that would never be read.
    const start = async () => {
      await ContinuousReader.preload({ waiting: true })
      if (wanted === sessionId) continuousSession.set(sessionId)
    }
    logFailure('reading replies aloud', start())
  },
  stop() {
    wanted = null
    continuousSession.set(null)
    nowReading.read()?.stop()
  },
}
