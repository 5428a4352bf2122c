import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

const isDesktop = () => getHostBridge() !== undefined

export default {
  sections: [
    { id: 'language', titleKey: 'settings.locale' },
    { id: 'windows', titleKey: 'settings.section.windows', isAvailable: isDesktop },
    {
      id: 'default-editor',
      titleKey: 'settings.defaultEditor.label',
      // The files lie on the back end's computer.
      isAvailable: () => getHostBridge()?.bindingKind === 'local',
    },
    { id: 'insights', titleKey: 'settings.section.insights' },
  ],
} satisfies SettingsPageEntry
