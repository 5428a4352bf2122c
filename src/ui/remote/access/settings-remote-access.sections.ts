import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'
import { readPushSupport } from './push-support.ts'

export default {
  descriptionKey: 'settings.remoteAccess.description',
  sections: [
    { id: 'remote-access', titleKey: 'remoteAccess.devices' },
    {
      id: 'phone-notifications',
      titleKey: 'remoteAccess.notices.title',
      isAvailable: () => readPushSupport() !== 'none',
    },
  ],
} satisfies SettingsPageEntry
