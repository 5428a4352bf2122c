/*
 * Declares the two sections of the actions page, under the ids by which the page asks for them.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    { id: 'action-list', titleKey: 'settings.actions.allTitle', descriptionKey: 'settings.actions.help' },
    {
      id: 'preferred-actions',
      titleKey: 'actions.settings.preferred',
      descriptionKey: 'actions.settings.preferredDescription',
    },
  ],
} satisfies SettingsPageEntry
