import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import type { ContinuousReadAloud } from '../status/continuous-read-aloud-toggle.tsx'
import { nowReading } from '#ui/voice/read-aloud/now-reading.ts'

export const ContinuousReader = trackLazyResidency(() => import('./continuous-reader.tsx'), 'ContinuousReader')

/** The session whose new replies are read as they come. */
export const continuousSession = createPageValue<string | null>(null)
/** It may wait for the reader's code. */
let wanted: string | null = null

/** Reads each new reply of one session as it comes. */
export const continuousReadAloud: ContinuousReadAloud = {
  subscribe: continuousSession.subscribe,
  sessionId: continuousSession.read,
  start(sessionId) {
    wanted = sessionId
    // It shows as on once the reader can listen. A reply that came before that would never be read.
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
