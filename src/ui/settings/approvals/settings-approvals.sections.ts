/*
 * Declares the one section of the approvals page, with its title and description keys.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    { id: 'approvals', titleKey: 'settings.approvals.always', descriptionKey: 'settings.approvals.alwaysHelp' },
  ],
} satisfies SettingsPageEntry
