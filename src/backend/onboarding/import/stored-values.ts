/** Reads values as other agent tools store them: in columns without types, in several layouts. */
import { basename } from 'node:path'
import { finiteNumberOf, isRecord, parseJson, type JsonRecord } from '#common/json/read.ts'

/**
 * Tells seconds from milliseconds: of today's times, milliseconds have two digits more than this, and seconds one less.
 */
const secondsBelow = 100_000_000_000

/** Milliseconds since the epoch, or null for what tells no time. Texts without an offset are in UTC. */
export function toEpochMillis(value: unknown): number | null {
  if (typeof value === 'bigint') return toEpochMillis(Number(value))
  if (typeof value === 'number') {
    if (!Number.isFinite(value) || value <= 0) return null
    return Math.round(value < secondsBelow ? value * 1000 : value)
  }
  const text = typeof value === 'string' ? value.trim() : ''
  if (text === '') return null
  if (/^\d+(?:\.\d+)?$/.test(text)) return toEpochMillis(Number(text))
  const time = Date.parse(withOffset(text.replace(' ', 'T')))
  return time > 0 ? time : null
}

/** Completes an offset that only names hours, which `Date` doesn't understand. */
function withOffset(text: string): string {
  if (text.endsWith('Z')) return text
  const [, local, hours, minutes = '00'] = /^(.*T.*)([+-]\d\d)(?::?(\d\d))?$/.exec(text) ?? []
  return local === undefined ? `${text}Z` : `${local}${hours}:${minutes}`
}

/** A text that isn't blank; null for anything else. */
export const storedText = (value: unknown): string | null =>
  typeof value === 'string' && value.trim() !== '' ? value : null

/** An id as text. Tools store ids as texts, numbers or bytes. */
export function storedId(value: unknown): string | null {
  if (value instanceof Uint8Array) return value.length > 0 ? Buffer.from(value).toString('hex') : null
  return storedText(typeof value === 'number' ? String(value) : value)
}

export function storedObject(value: unknown): JsonRecord | null {
  const parsed = typeof value === 'string' ? parseJson(value) : undefined
  return isRecord(parsed) ? parsed : null
}

export const storedFlag = (value: unknown): boolean => value === 1 || value === true

export function latestOf(...times: readonly (number | null | undefined)[]): number | undefined {
  const known = times.filter((time) => finiteNumberOf(time) !== undefined) as number[]
  return known.length > 0 ? Math.max(...known) : undefined
}

/** Whether a name stands for one folder inside another, and can't lead out of it. */
export const isFolderName = (name: string | null): name is string =>
  name !== null && !/[/\\\0]/.test(name) && name !== '.' && name !== '..'

export const lastSegment = (path: string): string => basename(path) || path
