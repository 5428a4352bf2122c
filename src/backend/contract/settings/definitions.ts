import type { PlainMessageKey } from '#contract/messages/english.ts'

/** What a setting accepts. `validateSettingValue` gives the reason when it refuses a value. */
export type SettingValueType =
  | { kind: 'boolean' }
  /** `nullable`: null, meaning none, is accepted too. */
  | { kind: 'enum'; values: readonly string[]; nullable?: boolean }
  /** `step: 1` asks for whole numbers; `values` lists the only numbers that are accepted. */
  | { kind: 'number'; min: number; max: number; step?: number; values?: readonly number[] }
  /** `refusalKey`: what to tell a person whose text `check` refuses. */
  | { kind: 'string'; maxLength: number; check?: (text: string) => boolean; refusalKey?: PlainMessageKey }
  /** A folder or file path, or null for the default. */
  | { kind: 'path' }

/** `auto`: an agent's change applies at once. `ask`: the user approves it first. */
export type SettingRisk = 'auto' | 'ask'

/** What runs after a change; its result is reported with the change. */
export type SettingFollowUp = 'repositories-scan' | 'notification-matrix'

interface SettingsEntry {
  /** Dotted kebab case, unique across the catalogue. */
  id: string
  /** The section of the settings pages that holds the control. */
  sectionId: string
  labelKey: PlainMessageKey
  /** Follows the label where others have the same one. */
  columnKey?: PlainMessageKey
  descriptionKey?: PlainMessageKey
  /** Extra words under which the search finds the entry. */
  synonymsKey?: PlainMessageKey
  /** Further ids under which the entry is found. */
  aliases?: readonly string[]
}

/** A setting whose value can be read and changed. */
export interface SettingDefinition extends SettingsEntry {
  kind: 'value'
  /** Where the value lies in the settings table, as JSON text. Dotted lower camel case. */
  key: string
  type: SettingValueType
  /** In force when nothing is stored. Without it, whoever reads the setting brings the fallback. */
  defaultValue?: boolean | number | string
  risk: SettingRisk
  followUp?: SettingFollowUp
  presentation?: 'advanced'
  /** Left out of production builds. */
  nonProduction?: boolean
  /** The collapsible group that holds the row on its page. */
  container?: string
}

/** Something that can be opened in the settings but not set through the catalogue. */
export interface SettingPlace extends SettingsEntry {
  kind: 'place'
  /** It offers actions, it holds secrets, or its value is structured and edited on its own page. */
  notChangeable: 'action' | 'secret' | 'complex'
}

export type SettingsCatalogEntry = SettingDefinition | SettingPlace
