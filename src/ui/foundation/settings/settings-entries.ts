import { findSetting, listSettings, type NamedAdapter } from '#contract/settings/catalog.ts'
import type { SettingsCatalogEntry } from '#contract/settings/definitions.ts'
import type { PageDirectory } from '../routes/page-directory.ts'
import { settingsPageIds, type SettingsPageId } from '../routes/page-names.ts'
import type { PlaceNavigation } from '../routes/to-place.ts'

const settingsGroups = ['account', 'work', 'app', 'remote', 'about'] as const

/** Each page's group, and the sections of the catalogue that it holds. */
const settingsPages: Record<SettingsPageId, { group: (typeof settingsGroups)[number]; sections: string[] }> = {
  account: { group: 'account', sections: ['account', 'ai-credits'] },
  agents: {
    group: 'work',
    sections: ['agents', 'agent-defaults', 'default-agent', 'ask-orvane', 'custom-agents'],
  },
  'agent-tools': { group: 'work', sections: ['mcp-servers', 'agent-git-tools'] },
  approvals: { group: 'work', sections: ['approvals'] },
  repositories: { group: 'work', sections: ['repositories', 'repositories-root', 'projects', 'worktrees'] },
  integrations: { group: 'work', sections: ['provider-integrations'] },
  tasks: { group: 'work', sections: ['new-tasks', 'task-page'] },
  actions: { group: 'work', sections: ['preferred-actions', 'action-list'] },
  general: {
    group: 'app',
    sections: ['language', 'windows', 'default-editor', 'keep-running', 'idle-agents', 'agent-options', 'insights'],
  },
  profiles: { group: 'app', sections: [] },
  notifications: { group: 'app', sections: ['system-notifications'] },
  appearance: { group: 'app', sections: ['appearance', 'code', 'dashboard-tabs', 'orv'] },
  'chat-terminal': { group: 'app', sections: ['chat', 'transcript', 'terminal', 'ask-orvane-closing'] },
  voice: { group: 'app', sections: ['voice-engine', 'voice-check', 'voice-dictation'] },
  'keyboard-shortcuts': { group: 'app', sections: ['shortcuts-general'] },
  advanced: { group: 'app', sections: ['advanced-developer'] },
  'remote-environments': { group: 'remote', sections: ['remote-environments', 'remote-windows'] },
  'remote-access': { group: 'remote', sections: ['remote-access'] },
  updates: { group: 'about', sections: ['updates', 'agent-updates'] },
  help: { group: 'about', sections: ['logs'] },
}

const pageOfSection = (sectionId: string) =>
  settingsPageIds.find((id) => settingsPages[id].sections.includes(sectionId))

export const settingsEntriesForChannel = (adapters: readonly NamedAdapter[]): SettingsCatalogEntry[] =>
  listSettings({ adapterIds: adapters.map(({ id }) => id), production: true })

/** The groups that have entries, in the order in which they are shown. */
export function groupSettingsEntries(entries: readonly SettingsCatalogEntry[]): SettingsCatalogEntry[][] {
  const byGroup = Map.groupBy(entries, ({ sectionId }) => {
    const page = pageOfSection(sectionId)
    return page && settingsPages[page].group
  })
  return settingsGroups.map((group) => byGroup.get(group) ?? []).filter((group) => group.length > 0)
}

/** Where a section stands, or the entry `id` in it. Nothing when this build lacks the page. */
export function settingsLocation(
  pages: Pick<PageDirectory, 'has'>,
  { sectionId, id: anchor = sectionId }: { sectionId: string; id?: string },
): PlaceNavigation | undefined {
  const page = pageOfSection(sectionId)
  if (!page || !pages.has(`settings-${page}`)) return undefined
  return { to: `/settings/${page}`, hash: anchor, state: { locateAnchor: anchor } }
}

/** `settingId` may also name a page or a section of the settings. */
export function findSettingLocation(
  pages: Pick<PageDirectory, 'has'>,
  adapters: readonly NamedAdapter[],
  settingId: string,
): PlaceNavigation | undefined {
  const entry = findSetting(settingsEntriesForChannel(adapters), settingId)
  if (entry) return settingsLocation(pages, entry)
  const id = settingId.toLowerCase()
  const page = settingsPageIds.find((known) => known === id)
  if (page) return pages.has(`settings-${page}`) ? { to: `/settings/${page}` } : undefined
  return settingsLocation(pages, { sectionId: id })
}
