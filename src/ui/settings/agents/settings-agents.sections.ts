/*
 * Declares the sections of the agents settings page as plain data: ids, translation keys and,
 * through `within`, which sections belong inside `agent-defaults`. `satisfies` checks the shape
 * while keeping the literal types.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'
import { quitsHere } from './quits-here.ts'

export default {
  sections: [
    { id: 'agents', titleKey: 'settings.section.agents' },
    {
      id: 'custom-agents',
      titleKey: 'settings.customAgents.title',
      descriptionKey: 'settings.customAgents.description',
    },
    { id: 'missing-agents', titleKey: 'settings.section.missingAgents' },
    { id: 'agent-defaults', titleKey: 'settings.section.agentDefaults' },
    { id: 'default-agent', titleKey: 'settings.defaultAgent.title', within: 'agent-defaults' },
    { id: 'ask-orvane', titleKey: 'settings.askOrvane.defaultAgent.title', within: 'agent-defaults' },
    {
      id: 'agent-presets',
      titleKey: 'settings.agentPresets.title',
      descriptionKey: 'settings.agentPresets.description',
    },
    {
      id: 'keep-running',
      titleKey: 'settings.section.keepRunning',
      // Mirrors the condition in `KeepRunning`. With a remote binding it gives false for
      // `general.keep-agents-running` and true for any other id, so the two places agree on
      // whether that switch is drawn.
      draws: (settingId) => settingId !== 'general.keep-agents-running' || quitsHere(),
    },
    { id: 'idle-agents', titleKey: 'settings.section.idleAgents' },
    { id: 'agent-options', titleKey: 'settings.section.agentOptions' },
  ],
} satisfies SettingsPageEntry
