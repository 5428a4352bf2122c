import { isRecord, type JsonRecord } from './read.ts'

/** What stored records, frames and requests are held against before their types are believed. */

export const isText = (value: unknown): value is string => typeof value === 'string'

export const isTextOrNull = (value: unknown): value is string | null => value === null || isText(value)

/** A whole number from 0 on. */
export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

export const isPositiveInteger = (value: unknown): value is number => isCount(value) && value > 0

/** May be missing, but not be anything else. */
export const isOptional = (value: unknown, is: (value: unknown) => boolean): boolean => value === undefined || is(value)

export const isListOf = (value: unknown, isItem: (item: unknown) => boolean): boolean =>
  Array.isArray(value) && value.every((item) => isItem(item))

export const hasTexts = (value: unknown, members: readonly string[]): value is JsonRecord =>
  isRecord(value) && members.every((member) => isText(value[member]))
