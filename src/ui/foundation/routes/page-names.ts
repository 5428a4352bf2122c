/** In the order in which the settings list them. */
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

/** Each is the file `NAME.page.tsx`, in the folder that owns it. `settings` is the layout around the settings pages. */
export const pageNames = [
  'dashboard',
  'task-detail',
  'get-started',
  'changes',
  'file-window',
  'settings-window',
  'launcher',
  'settings',
  ...settingsPageIds.map((id) => `settings-${id}` as const),
] as const
export type PageName = (typeof pageNames)[number]
