import type { SettingValueType } from './definitions.ts'

/** The longest accepted path. It is longer than any path that the supported systems open. */
const maxPathLength = 4096

/** Null for an accepted value, else the reason for the refusal. The caller puts the setting's id in front of it. */
export function validateSettingValue(type: SettingValueType, value: unknown): string | null {
  switch (type.kind) {
    case 'boolean':
      return typeof value === 'boolean' ? null : 'must be true or false'
    case 'enum': {
      const accepted = value === null ? type.nullable : typeof value === 'string' && type.values.includes(value)
      return accepted ? null : `must be one of: ${type.values.join(', ')}${type.nullable ? ', or null for none' : ''}`
    }
    case 'number': {
      if (type.values) return type.values.includes(value as number) ? null : `must be one of: ${type.values.join(', ')}`
      const whole = type.step === 1
      const accepted =
        Number.isFinite(value) &&
        (value as number) >= type.min &&
        (value as number) <= type.max &&
        (!whole || Number.isInteger(value))
      return accepted ? null : `must be a ${whole ? 'whole ' : ''}number from ${type.min} to ${type.max}`
    }
    case 'string':
      if (typeof value !== 'string') return 'must be text'
      if (value.length > type.maxLength) return `must be at most ${type.maxLength} characters`
      return !type.check || type.check(value) ? null : 'is not an accepted value'
    case 'path': {
      const accepted =
        value === null || (typeof value === 'string' && value.length <= maxPathLength && !value.includes('\0'))
      return accepted ? null : 'must be a folder or file path, or null to use the default'
    }
  }
}
