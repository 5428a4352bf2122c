/*
 * Declares the two sections of the updates page, in the order in which the page shows them.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    { id: 'updates', titleKey: 'settings.updates.title' },
    { id: 'agent-updates', titleKey: 'settings.updates.agents' },
  ],
} satisfies SettingsPageEntry
