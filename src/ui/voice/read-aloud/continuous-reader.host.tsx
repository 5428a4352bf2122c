/*
 * Mounts the reader while `continuousSession` holds a session, and renders nothing while it is
 * null.
 */
import { Suspense } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { continuousSession } from './now-reading.ts'

const ContinuousReader = trackLazyResidency(() => import('./continuous-reader.tsx'), 'ContinuousReader')

/** Goes on wherever the person is in the window. */
function ContinuousReaderHost() {
  const sessionId = usePageValue(continuousSession)
  // The key remounts the reader for another session, so its record of known replies starts anew.
  return <Suspense>{sessionId !== null && <ContinuousReader key={sessionId} sessionId={sessionId} />}</Suspense>
}

export default { windows: ['main'], gates: 'inside', Component: ContinuousReaderHost } satisfies HostSlot
