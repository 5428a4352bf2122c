import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  descriptionKey: 'profiles.settings.description',
  sections: [{ id: 'profiles', titleKey: 'profiles.settings.title' }],
  // A browser shows what one profile serves it.
  isAvailable: () => getHostBridge()?.profiles !== undefined,
} satisfies SettingsPageEntry
