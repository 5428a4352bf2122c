import type { PlainMessageKey } from '#contract/messages/english.ts'

/** What a setting accepts. `validateSettingValue` gives the reason when it refuses a value. */
export type SettingValueType =
  | { kind: 'boolean' }
  /** With `nullable`, null is accepted too, and means none. */
  | { kind: 'enum'; values: readonly string[]; nullable?: boolean }
  /** `step: 1` asks for whole numbers; `values` lists the only numbers that are accepted. */
  | { kind: 'number'; min: number; max: number; step?: number; values?: readonly number[] }
  /** `refusalKey` names the message for a person whose text `check` refuses. */
  | { kind: 'string'; maxLength: number; check?: (text: string) => boolean; refusalKey?: PlainMessageKey }
  /** A folder or file path, or null for the default. */
  | { kind: 'path' }

/** With `auto`, an agent's change applies at once. With `ask`, the user approves it first. */
export type SettingRisk = 'auto' | 'ask'

/** What runs after a change. Its result is reported with the change. */
export type SettingFollowUp = 'repositories-scan' | 'notification-matrix'

interface SettingsEntry {
  /** The id in dotted kebab case, unique across the catalogue. */
  id: string
  /** The section of the settings pages that holds the control. */
  sectionId: string
  labelKey: PlainMessageKey
  /** The title of the setting's column. It follows the label where others have the same label. */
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
  /** The key of the value in the settings table, in dotted lower camel case. The value is JSON text. */
  key: string
  type: SettingValueType
  /** The value in force when nothing is stored. Without it, the code that reads the setting has its own default. */
  defaultValue?: boolean | number | string
  risk: SettingRisk
  followUp?: SettingFollowUp
  presentation?: 'advanced'
  /** Whether the setting is left out of production builds. */
  nonProduction?: boolean
  /** The collapsible group that holds the row on its page. */
  container?: string
}

/** Something that can be opened in the settings but not set through the catalogue. */
export interface SettingPlace extends SettingsEntry {
  kind: 'place'
  /**
   * Why the place can't be set: it offers actions, it holds secrets, or its value is structured and edited on its own
   * page.
   */
  notChangeable: 'action' | 'secret' | 'complex'
}

export type SettingsCatalogEntry = SettingDefinition | SettingPlace
