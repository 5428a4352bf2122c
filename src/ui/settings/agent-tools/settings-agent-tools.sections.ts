/*
 * Declares the ids and text keys of the page's two sections; `satisfies` checks the shape without
 * replacing the inferred type.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    {
      id: 'agent-git-tools',
      titleKey: 'settings.section.languageModel',
      descriptionKey: 'settings.languageModel.description',
    },
    { id: 'mcp-servers', titleKey: 'mcp.title', descriptionKey: 'settings.agents.mcpServersHelp' },
  ],
} satisfies SettingsPageEntry
