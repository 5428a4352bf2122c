import type { MessageCatalog } from '../catalog.ts'

/** Of the settings of agent tools, approvals, integrations, tasks and actions. */
export const settingsWork = {
  'settings.section.languageModel': 'Language model',
  'settings.languageModel.description':
    'Orvane can ask a model of yours to name tasks, to resolve conflicts and to tidy up commits.',
  'settings.modelKey.label': 'API key',
  'settings.modelKey.help':
    'Sealed on this computer, and sent to the address above alone. Many local models need none.',
  'settings.modelKey.stored': 'A key is stored',
  'settings.modelKey.remove': 'Remove',
  'settings.agents.mcpServersUnavailable': 'None of your agents has MCP servers that Orvane can show.',
} as const satisfies MessageCatalog
