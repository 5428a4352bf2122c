import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [{ id: 'logs', titleKey: 'settings.logs.title', descriptionKey: 'settings.logs.helpText' }],
} satisfies SettingsPageEntry
