/**
 * The pages in the order in which the settings list them. The title of each is the text `settings.page.` and its id.
 */
export const settingsPageIds = [
  'account',
  'agents',
  'agent-tools',
  'approvals',
  'repositories',
  'integrations',
  'tasks',
  'actions',
  'general',
  'profiles',
  'notifications',
  'appearance',
  'chat-terminal',
  'voice',
  'keyboard-shortcuts',
  'advanced',
  'remote-environments',
  'remote-access',
  'updates',
  'help',
] as const
export type SettingsPageId = (typeof settingsPageIds)[number]
