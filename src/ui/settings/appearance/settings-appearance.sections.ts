/*
 * Declares the sections of the appearance page as data, one of them with a condition.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'
import { unreadSettings } from '#contract/settings/unread-settings.ts'

export default {
  sections: [
    { id: 'appearance', titleKey: 'settings.section.theme' },
    { id: 'code', titleKey: 'settings.section.code' },
    { id: 'dashboard-tabs', titleKey: 'settings.section.dashboardTabs' },
    {
      id: 'orv',
      titleKey: 'settings.section.mascot',
      // The seasonal switch is the only row of this section, so without it the section would stand
      // empty.
      isAvailable: () => !unreadSettings.has('appearance.seasonal-touches'),
    },
  ],
} satisfies SettingsPageEntry
