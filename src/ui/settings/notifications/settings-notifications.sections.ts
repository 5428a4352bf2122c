import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [{ id: 'system-notifications', titleKey: 'settings.section.notifications' }],
} satisfies SettingsPageEntry
