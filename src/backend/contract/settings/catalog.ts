import type { Translator } from '#contract/messages/translator.ts'
import { agentSettingRows } from './agent-settings.ts'
import type { SettingDefinition, SettingsCatalogEntry } from './definitions.ts'
import { notificationKey, notificationKinds, type NotificationKind } from './notifications.ts'
import { settingPlaces } from './places.ts'
import { isLocalPreference } from './preferences.ts'
import { appearanceSettings, generalSettings, workSettings } from './values.ts'

/** What the catalogue needs to know of an agent adapter. */
export interface NamedAdapter {
  id: string
  name: string
}

/** Every setting and place that a user or an agent can look up, for the known adapters in the order given. */
export function listSettings({
  adapterIds,
  production,
}: {
  adapterIds: readonly string[]
  production: boolean
}): SettingsCatalogEntry[] {
  const entries: SettingsCatalogEntry[] = [
    ...definitionsOf(appearanceSettings),
    ...adapterIds.flatMap(agentSettingRows),
    ...definitionsOf(generalSettings),
    ...notificationKinds.flatMap(notificationSwitches),
    ...definitionsOf(workSettings),
    ...settingPlaces,
  ]
  return production ? entries.filter((entry) => entry.kind === 'place' || !entry.nonProduction) : entries
}

/** Finds a setting by its id or alias, in upper or lower case. */
export function findSetting(entries: readonly SettingsCatalogEntry[], id: string): SettingsCatalogEntry | undefined {
  const wanted = id.toLowerCase()
  return entries.find((entry) => entry.id === wanted || entry.aliases?.includes(wanted))
}

/**
 * The label of a setting. That of one agent's setting begins with the agent's name, and that of a setting in a table
 * ends with the column's.
 */
export function settingLabel(
  entry: SettingsCatalogEntry,
  adapters: readonly NamedAdapter[],
  translate: Translator,
): string {
  const adapter = adapters.find(({ id }) => entry.id.startsWith(`agents.${id}.`))
  const label = translate(entry.labelKey) + (entry.columnKey ? `, ${translate(entry.columnKey)}` : '')
  return adapter ? `${adapter.name}: ${label}` : label
}

/** Whether a value belongs to the device or to the back end whose settings are shown. */
export function settingScope({ key }: Pick<SettingDefinition, 'key'>): 'device-preferences' | 'environment' {
  return isLocalPreference(key) ? 'device-preferences' : 'environment'
}

function definitionsOf(rows: Readonly<Record<string, Omit<SettingDefinition, 'kind' | 'id'>>>): SettingDefinition[] {
  return Object.entries(rows).map(([id, row]) => ({ kind: 'value', id, ...row }))
}

function notificationSwitches(kind: NotificationKind): SettingDefinition[] {
  const shared = {
    kind: 'value',
    type: { kind: 'boolean' },
    risk: 'auto',
    sectionId: 'system-notifications',
    labelKey: rowLabels[kind],
    synonymsKey: 'settings.search.synonyms.notifications',
    followUp: 'notification-matrix',
  } as const
  return [
    {
      ...shared,
      id: `notifications.${kind}.desktop`,
      columnKey: 'settings.notifications.columnDesktop',
      key: notificationKey(kind, 'desktop'),
      descriptionKey: `settings.catalog.notifications.${kind}.desktop.description`,
    },
    {
      ...shared,
      id: `notifications.${kind}.in-app`,
      columnKey: 'settings.notifications.columnInApp',
      key: notificationKey(kind, 'inApp'),
      descriptionKey: `settings.catalog.notifications.${kind}.in-app.description`,
    },
  ]
}

const rowLabels = {
  replies: 'settings.notifications.rowReplies',
  questions: 'settings.notifications.rowQuestions',
  permissions: 'settings.notifications.rowPermissions',
  approvals: 'settings.notifications.rowApprovals',
  errors: 'settings.notifications.rowErrors',
  limits: 'settings.notifications.rowLimits',
  offers: 'settings.notifications.rowOffers',
} as const
