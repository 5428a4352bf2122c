/*
 * Gives the advanced page its description and declares no fixed sections.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  descriptionKey: 'settings.advanced.description',
  sections: [],
} satisfies SettingsPageEntry
