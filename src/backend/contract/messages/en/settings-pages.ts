/*
 * Titles of the settings pages, each a fixed text under a key that ends in the page's own id.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The const assertion keeps keys and texts as literal types, and satisfies checks them against
 * MessageCatalog without widening, so importing code still sees the exact keys.
 */
export const settingsPages = {
  'settings.page.account': 'Account',
  'settings.page.agents': 'Agents',
  'settings.page.agent-tools': 'Agent tools',
  'settings.page.approvals': 'Approvals',
  'settings.page.repositories': 'Repositories',
  'settings.page.integrations': 'Integrations',
  'settings.page.tasks': 'Tasks',
  'settings.page.actions': 'Actions',
  'settings.page.general': 'General',
  'settings.page.profiles': 'Profiles',
  'settings.page.notifications': 'Notifications',
  'settings.page.appearance': 'Appearance',
  'settings.page.chat-terminal': 'Chat and terminal',
  'settings.page.voice': 'Voice',
  'settings.page.keyboard-shortcuts': 'Keyboard shortcuts',
  'settings.page.advanced': 'Advanced',
  'settings.page.remote-environments': 'Remote environments',
  'settings.page.remote-access': 'Remote access',
  'settings.page.updates': 'Updates',
  'settings.page.help': 'Help',
} as const satisfies MessageCatalog
