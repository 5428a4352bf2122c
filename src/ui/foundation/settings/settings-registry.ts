import type { PlainMessageKey } from '#contract/messages/english.ts'
import { settingsPageIds, type SettingsPageId } from '#contract/settings/pages.ts'

/** The groups of the settings' navigation, in its order. */
export const settingsGroups = ['account', 'work', 'app', 'remote', 'about'] as const
export type SettingsGroupId = (typeof settingsGroups)[number]

const groupOf: Record<SettingsPageId, SettingsGroupId> = {
  account: 'account',
  agents: 'work',
  'agent-tools': 'work',
  approvals: 'work',
  repositories: 'work',
  integrations: 'work',
  tasks: 'work',
  actions: 'work',
  general: 'app',
  profiles: 'app',
  notifications: 'app',
  appearance: 'app',
  'chat-terminal': 'app',
  voice: 'app',
  'keyboard-shortcuts': 'app',
  advanced: 'app',
  'remote-environments': 'remote',
  'remote-access': 'remote',
  updates: 'about',
  help: 'about',
}

export interface SettingsSectionEntry {
  /** The `sectionId` of its entries in the catalogue. Also its anchor on the page. */
  id: string
  titleKey: PlainMessageKey
  descriptionKey?: PlainMessageKey
  /** The section of the page in which this one stands, so that the navigation doesn't list it. */
  within?: string
  /** The section is a subpage, which the page shows while its search parameter `view` says so. */
  view?: string
  /** Asked at each look, as for what only a desktop window has. */
  isAvailable?: () => boolean
  /** Whether the page draws that entry of the catalogue now. Search and links lead to no other. Without it: all. */
  draws?: (settingId: string) => boolean
}

/**
 * `settings-NAME.sections.ts`, beside `settings-NAME.page.tsx`: what navigation, search and links know of the page. It loads
 * with the first page of a window, so it stays data. The page's title is the text `settings.page.NAME`.
 */
export interface SettingsPageEntry {
  descriptionKey?: PlainMessageKey
  /** In place of `descriptionKey` on Windows. */
  descriptionWindowsKey?: PlainMessageKey
  sections: readonly SettingsSectionEntry[]
  /** Whether the window has the page. Without this, every window has it. */
  isAvailable?: () => boolean
}

export interface SettingsPage extends Omit<SettingsPageEntry, 'isAvailable'> {
  id: SettingsPageId
  path: `/settings/${SettingsPageId}`
  titleKey: PlainMessageKey
  group: SettingsGroupId
}

export interface SettingsRegistry {
  /** The pages that this window has now, each with the sections that it has now, in the order of the navigation. */
  listPages(): readonly SettingsPage[]
  isAvailable(id: SettingsPageId): boolean
}

export function createSettingsRegistry(
  entries: ReadonlyMap<string, SettingsPageEntry>,
  isBuilt: (id: SettingsPageId) => boolean,
): SettingsRegistry {
  const isAvailable = (id: SettingsPageId) => isBuilt(id) && (entries.get(id)?.isAvailable?.() ?? true)
  const built = settingsPageIds.filter(isBuilt).map((id): SettingsPage => {
    const { isAvailable: _asked, ...entry } = entries.get(id) ?? { sections: [] }
    return { id, path: `/settings/${id}`, titleKey: `settings.page.${id}`, group: groupOf[id], ...entry }
  })
  return {
    isAvailable,
    listPages: () =>
      built
        .filter(({ id }) => isAvailable(id))
        .map((page) => ({ ...page, sections: page.sections.filter((section) => section.isAvailable?.() ?? true) })),
  }
}

export interface SettingsSectionPlace {
  page: SettingsPage
  section: SettingsSectionEntry
}

export function findSettingsSection(registry: SettingsRegistry, sectionId: string): SettingsSectionPlace | undefined {
  for (const page of registry.listPages()) {
    const section = page.sections.find(({ id }) => id === sectionId)
    if (section) return { page, section }
  }
  return undefined
}
