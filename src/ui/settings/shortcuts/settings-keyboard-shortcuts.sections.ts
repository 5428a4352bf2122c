/*
 * Declares the page's description and its sections. An id is 'shortcuts-' plus the name of a
 * group, the same form that the page builds for its lists, so both have to change together.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  descriptionKey: 'settings.shortcuts.description',
  sections: [
    { id: 'shortcuts-general', titleKey: 'hotkey.group.general' },
    { id: 'shortcuts-navigation', titleKey: 'hotkey.group.navigation' },
    { id: 'shortcuts-dashboard', titleKey: 'hotkey.group.dashboard' },
    { id: 'shortcuts-taskPage', titleKey: 'hotkey.group.taskPage' },
    { id: 'shortcuts-chat', titleKey: 'hotkey.group.chat' },
    { id: 'shortcuts-changes', titleKey: 'hotkey.group.changes' },
    { id: 'shortcuts-codeView', titleKey: 'hotkey.group.codeView' },
  ],
} satisfies SettingsPageEntry
