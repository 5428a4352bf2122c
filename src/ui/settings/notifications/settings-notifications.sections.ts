import { readPushSupport } from '#ui/remote/access/push-support.ts'
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    { id: 'system-notifications', titleKey: 'settings.section.notifications' },
    {
      id: 'phone-notifications',
      titleKey: 'remoteAccess.notices.title',
      isAvailable: () => readPushSupport() !== 'none',
    },
  ],
} satisfies SettingsPageEntry
