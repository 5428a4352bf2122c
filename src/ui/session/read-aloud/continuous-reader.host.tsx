/*
 * Mounts the reader for the session held in the page value, and nothing while that is null.
 */
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { ContinuousReader, continuousSession } from './continuous-read-aloud.ts'

/** Keeps reading while the person moves through the window. */
function ContinuousReaderHost() {
  const sessionId = usePageValue(continuousSession)
  // The key gives another session a fresh reader with no known rows.
  return sessionId !== null && <ContinuousReader key={sessionId} sessionId={sessionId} />
}

export default { windows: ['main'], gates: 'inside', Component: ContinuousReaderHost } satisfies HostSlot
