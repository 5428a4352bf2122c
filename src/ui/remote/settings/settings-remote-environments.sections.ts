/*
 * Describes the page for remote machines and its three sections, which are hidden in a window that
 * shows another machine. The page itself needs a bridge with a remote member.
 */
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

/** A window that shows another machine knows that one alone. */
const isLocalWindow = () => getHostBridge()?.bindingKind !== 'remote'

export default {
  descriptionKey: 'settings.remoteEnvironments.description',
  sections: [
    { id: 'remote-environments', titleKey: 'settings.remoteEnvironments.machines', isAvailable: isLocalWindow },
    {
      id: 'found-machines',
      titleKey: 'settings.remoteEnvironments.found',
      descriptionKey: 'settings.remoteEnvironments.foundHelp',
      isAvailable: isLocalWindow,
    },
    { id: 'remote-windows', titleKey: 'settings.remoteWindows.title', isAvailable: isLocalWindow },
  ],
  // Without a bridge this fails, while isLocalWindow passes, as undefined isn't 'remote'.
  isAvailable: () => getHostBridge()?.remote !== undefined,
} satisfies SettingsPageEntry
