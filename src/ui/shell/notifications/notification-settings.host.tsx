/*
 * Lends the router to code outside React: while the settings have a place for system
 * notifications, `notificationSettingsOpener` holds a function that goes there.
 */
import { useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { settingsLocation } from '#ui/foundation/settings/settings-entries.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { notificationSettingsOpener } from './notification-intro.ts'

function NotificationSettingsHost() {
  const router = useRouter()
  const pages = usePages()
  useEffect(() => {
    const location = settingsLocation(pages, { sectionId: 'system-notifications' })
    // Without such a place the opener stays undefined, and its reader logs a warning instead.
    if (!location) return undefined
    const open = () => logFailure('opening the settings', toPlace(router, 'settings', location))
    notificationSettingsOpener.set(open)
    // Runs before the effect does so again, so no opener outlives its router or pages.
    return () => notificationSettingsOpener.set(undefined)
  }, [router, pages])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: NotificationSettingsHost } satisfies HostSlot
