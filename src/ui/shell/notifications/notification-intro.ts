/*
 * Introduces notifications to a person once, and remembers that in a setting of the app.
 * `maybeShowNotificationIntro` reads the stored settings, lets `decide` choose, records the
 * outcome and then shows the notice. A click on it calls whatever opener another part of the page
 * has put into `notificationSettingsOpener`.
 */
import type { QueryClient } from '@tanstack/react-query'
import { readNotificationSwitches, resolveNotificationPreferences } from '#common/settings/notification-preferences.ts'
import { settings } from '#contract/settings/values.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import {
  findSettingText,
  parseSettingText,
  readKnownSetting,
  settingsQuery,
} from '#ui/foundation/settings/app-settings.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { showNotification } from './show-notification.ts'

const introShownKey = 'notifications.introShown'

/** Opens the settings of notifications; missing while there is no such page. */
export const notificationSettingsOpener = createPageValue<(() => void) | undefined>(undefined)

/**
 * Set before the first `await`, so a second call made meanwhile returns at once instead of showing
 * the notice twice.
 */
let isRunning = false

/** `record`: whoever has chosen already what they hear about needs no introduction. */
function decide(read: (key: string) => unknown): 'skip' | 'show' | 'record' {
  const stored = readNotificationSwitches(read)
  if (Object.keys(stored).length > 0) return 'record'
  const { questions, permissions } = resolveNotificationPreferences(stored, true)
  // A skip is not recorded, so the introduction can still come later if one of these two is turned
  // on for the desktop.
  return questions.desktop || permissions.desktop ? 'show' : 'skip'
}

/** Tells a person once, when they have set an agent to work, that Orvane calls them. */
export async function maybeShowNotificationIntro({ app }: Pick<BackendClient, 'app'>, queryClient: QueryClient) {
  if (!getHostBridge()?.notifications?.show || isRunning) return
  isRunning = true
  try {
    const stored = await queryClient.ensureQueryData(settingsQuery({ app }))
    const read = (key: string) => parseSettingText(key, findSettingText(stored, key))
    const decision = read(introShownKey) === true ? 'skip' : decide(read)
    if (decision === 'skip') return
    // Recorded before it is shown: if storing fails, nothing appears and a later call tries again,
    // so a person does not see it on every call.
    await app.setSetting(introShownKey, 'true')
    if (decision === 'record') return
    await showNotification({
      title: translate('notification.intro.title'),
      body: translate('notification.intro.body'),
      force: true,
      silent: readKnownSetting({ client: { app }, queryClient }, settings['notifications.sound'].key) === false,
      onClick: openSettings,
    })
  } catch {
    // The next task tries again.
  } finally {
    isRunning = false
  }
}

function openSettings(): void {
  const open = notificationSettingsOpener.read()
  // Read at the time of the click, since the opener may be set or cleared after the notice went
  // out.
  if (open) return open()
  const message = 'a click on the heads-up only raised the window'
  pageLog('notifications', 'notification settings opener', { message }, 'warn')
}
