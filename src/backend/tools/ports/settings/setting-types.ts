/*
 * Picks a phrase by the kind of the type and fills in its limits or choices.
 */
import type { SettingValueType } from '#contract/settings/definitions.ts'

/** Describes to an agent the values that a setting accepts. */
export function describeSettingValueType(type: SettingValueType): string {
  switch (type.kind) {
    case 'boolean':
      return 'true or false'
    case 'enum':
      return `one of: ${type.values.join(', ')}${type.nullable ? ', or null for none' : ''}`
    case 'number':
      // A fixed list of numbers goes before the range. Without one, min 0, max 10 and step 1 give
      // "0 to 10, whole numbers".
      if (type.values) return `one of: ${type.values.join(', ')}`
      return `${type.min} to ${type.max}${type.step === 1 ? ', whole numbers' : ''}`
    case 'string':
      return `text, at most ${type.maxLength} characters`
    case 'path':
      return 'a folder path, or null for the default'
  }
}
