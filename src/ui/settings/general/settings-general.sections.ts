import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

/** What this computer opens, with the files and dialogs that it has. */
const isOwnWindow = () => getHostBridge()?.bindingKind === 'local'

export default {
  sections: [
    { id: 'language', titleKey: 'settings.locale' },
    { id: 'windows', titleKey: 'settings.section.windows', isAvailable: isOwnWindow },
    { id: 'default-editor', titleKey: 'settings.defaultEditor.label', isAvailable: isOwnWindow },
    { id: 'insights', titleKey: 'settings.section.insights' },
  ],
} satisfies SettingsPageEntry
