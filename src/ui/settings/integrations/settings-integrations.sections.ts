/*
 * Describes the one section that the integrations page looks up by the id provider-integrations.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    {
      id: 'provider-integrations',
      titleKey: 'settings.providers.sectionTitle',
      descriptionKey: 'settings.providers.description',
    },
  ],
} satisfies SettingsPageEntry
