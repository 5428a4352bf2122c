/*
 * Declares the sections of the help page under the ids that settings-help.page.tsx asks for.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    { id: 'onboarding-help', titleKey: 'settings.help.links', descriptionKey: 'settings.help.linksHelp' },
    { id: 'logs', titleKey: 'settings.logs.title', descriptionKey: 'settings.logs.helpText' },
  ],
} satisfies SettingsPageEntry
