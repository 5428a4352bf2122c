/*
 * Declares the page's single section, with its id and title key.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default { sections: [{ id: 'appearance', titleKey: 'settings.theme.appearance' }] } satisfies SettingsPageEntry
