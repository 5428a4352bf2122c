import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { findSetting, listSettings, type NamedAdapter } from '#contract/settings/catalog.ts'
import type { SettingsCatalogEntry } from '#contract/settings/definitions.ts'
import { isUnreadSetting } from '#contract/settings/unread-settings.ts'
import type { PageDirectory } from '../routes/page-directory.ts'
import type { PlaceNavigation } from '../routes/to-place.ts'
import { findSettingsSection, type SettingsSectionPlace } from './settings-registry.ts'

type SettingsPages = Pick<PageDirectory, 'settings'>

/** An agent with what decides which of its settings mean anything. */
export type SettingsAgent = NamedAdapter &
  Partial<Pick<AgentListEntry, 'hasMovableHome' | 'supportsMultiAccount' | 'terminal'>>

/** Agents that the person has added are edited as a whole, and have no entries. */
const hasSettings = ({ id }: NamedAdapter) => !id.startsWith('custom:')

export const settingsEntriesForChannel = (agents: readonly SettingsAgent[]): SettingsCatalogEntry[] => {
  const known = agents.filter(hasSettings)
  const hidden = new Set(known.flatMap(listHiddenAgentSettings))
  if (!agents.some(hasSeveralModes)) hidden.add('agents.default-mode')
  return listSettings({ adapterIds: known.map(({ id }) => id), production: true }).filter(
    ({ id }) => !isUnreadSetting(id) && !hidden.has(id),
  )
}

/** Whether the agent runs both as a chat and in a terminal. */
export const hasSeveralModes = ({ terminal }: Pick<SettingsAgent, 'terminal'>): boolean =>
  terminal !== undefined && terminal.strategies.length > 1

const listHiddenAgentSettings = (agent: SettingsAgent): string[] =>
  [
    ...(hasSeveralModes(agent) ? [] : ['mode']),
    ...(agent.hasMovableHome ? [] : ['home-path']),
    ...(agent.supportsMultiAccount ? [] : ['limit-fallback-accounts']),
  ].map((name) => `agents.${agent.id}.${name}`)

/** The id of the element around a setting's control. A section's is the section's own id. */
export const settingAnchorId = (settingId: string): string => `setting-${settingId}`

/** The setting that an anchor names; nothing for a section's. */
export const settingOfAnchor = (anchor: string): string | undefined => /^setting-(.+)$/s.exec(anchor)?.[1]

/** Where a section stands, or the entry `id` in it. Nothing when this window doesn't have it. */
export function settingsLocation(
  { settings }: SettingsPages,
  { sectionId, id }: { sectionId: string; id?: string },
): PlaceNavigation | undefined {
  const place = findSettingsSection(settings, sectionId)
  if (!place || (id !== undefined && place.section.draws?.(id) === false)) return undefined
  return sectionLocation(place, id === undefined ? sectionId : settingAnchorId(id))
}

function sectionLocation({ page, section }: SettingsSectionPlace, anchor: string): PlaceNavigation {
  return {
    to: page.path,
    ...(section.view && { search: { view: section.view } }),
    hash: anchor,
    state: { locateAnchor: anchor },
  }
}

/** `settingId` may also name a page or a section of the settings. */
export function findSettingLocation(
  pages: SettingsPages,
  adapters: readonly SettingsAgent[],
  settingId: string,
): PlaceNavigation | undefined {
  const entry = findSetting(settingsEntriesForChannel(adapters), settingId)
  if (entry) return settingsLocation(pages, entry)
  const id = settingId.toLowerCase()
  const page = pages.settings.listPages().find((known) => known.id === id)
  return page ? { to: page.path } : settingsLocation(pages, { sectionId: id })
}
