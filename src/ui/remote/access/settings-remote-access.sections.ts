/*
 * Describes the remote access settings page to the settings: one section, under the id that the
 * page asks for.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  descriptionKey: 'settings.remoteAccess.description',
  sections: [{ id: 'remote-access', titleKey: 'remoteAccess.devices' }],
} satisfies SettingsPageEntry
