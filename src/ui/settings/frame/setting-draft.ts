import type { SettingValueType } from '#contract/settings/definitions.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { validateSettingValue } from '#contract/settings/validate.ts'

/** The value as a field shows it for editing. */
export const formatSettingValue = (value: unknown): string =>
  value === undefined || value === null ? '' : typeof value === 'string' ? value : JSON.stringify(value)

/** The typed text as a value of that type, or nothing when it is none. */
export function parseSettingDraft(type: SettingValueType, draft: string): { value: unknown } | null {
  const text = draft.trim()
  const value = type.kind === 'number' ? (text ? Number(text) : undefined) : type.kind === 'path' ? text || null : text
  return value !== undefined && validateSettingValue(type, value) === null ? { value } : null
}

/** What a field takes, where that can be said; for a draft that it doesn't take. */
export function describeAcceptedValues(t: Translator, type: SettingValueType): string | undefined {
  if (type.kind === 'string') return type.refusalKey && t(type.refusalKey)
  if (type.kind !== 'number') return undefined
  const { min, max, step, values } = type
  if (values) return t('settings.number.oneOf', { values: values.join(', ') })
  return t(step === 1 ? 'settings.number.wholeRange' : 'settings.number.range', { min, max })
}
