/*
 * Declares the chat and terminal page's sections for the settings registry, in page order, each
 * with its title's message key.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    { id: 'chat', titleKey: 'settings.section.chat' },
    { id: 'ask-orvane-closing', titleKey: 'settings.section.askOrvane' },
    { id: 'transcript', titleKey: 'settings.section.transcript' },
    { id: 'terminal', titleKey: 'settings.section.terminal' },
  ],
} satisfies SettingsPageEntry
