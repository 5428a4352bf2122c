import { useEffect } from 'react'
import { presenceLeaseMs } from '#common/git/interest.ts'
import { ownTimeZone } from '#common/insights/time-buckets.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** The first report starts the watching of repositories, which the first page must not wait for. */
const firstReportMs = 1_000

/** Tells the back end whether somebody can see this page, and where: it watches repositories only then. */
function AttendanceHost() {
  const client = useBackendClient()
  useEffect(() => {
    const isVisible = () => document.visibilityState === 'visible'
    const report = () => logFailure('reporting attendance', client.app.reportAttendance(isVisible(), ownTimeZone()))
    const renew = () => isVisible() && report()
    const first = setTimeout(renew, firstReportMs)
    const renewal = setInterval(renew, presenceLeaseMs / 3)
    const stopReconnects = client.events.onReconnect?.(renew)
    document.addEventListener('visibilitychange', report)
    return () => {
      clearTimeout(first)
      clearInterval(renewal)
      stopReconnects?.()
      document.removeEventListener('visibilitychange', report)
    }
  }, [client])
  return null
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: AttendanceHost } satisfies HostSlot
