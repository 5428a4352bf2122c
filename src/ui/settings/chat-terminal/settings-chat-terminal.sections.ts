import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    { id: 'chat', titleKey: 'settings.section.chat' },
    { id: 'transcript', titleKey: 'settings.section.transcript' },
    { id: 'terminal', titleKey: 'settings.section.terminal' },
  ],
} satisfies SettingsPageEntry
