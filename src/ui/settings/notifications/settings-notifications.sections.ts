/*
 * Describes the two notification sections and tells which settings and sections apply in this
 * window.
 */
import { readPushSupport } from '#ui/remote/access/push-support.ts'
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'
import { hasAppIcon } from './has-app-icon.ts'

export default {
  sections: [
    {
      id: 'system-notifications',
      titleKey: 'settings.section.notifications',
      // Answers true for all settings but the badge, which depends on hasAppIcon.
      draws: (settingId) => settingId !== 'notifications.app-icon-badge' || hasAppIcon(),
    },
    {
      id: 'phone-notifications',
      titleKey: 'remoteAccess.notices.title',
      // Left out where push support is "none".
      isAvailable: () => readPushSupport() !== 'none',
    },
  ],
} satisfies SettingsPageEntry
