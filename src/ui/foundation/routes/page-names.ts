import { settingsPageIds } from '#contract/settings/pages.ts'

export { settingsPageIds, type SettingsPageId } from '#contract/settings/pages.ts'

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
