/** Reading values whose shape nobody vouches for: stored JSON, an agent's metadata, another program's answer. */

export type JsonRecord = Record<string, unknown>

/** An object with named members; neither null nor a list. */
export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function recordOf(value: unknown): JsonRecord | undefined {
  return isRecord(value) ? value : undefined
}

/** A text that says something. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}

export function finiteNumberOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

/** Undefined for a text that is no JSON, which no JSON text can mean. */
export function parseJson(text: string): unknown {
  // An absent value is often an empty text, and an error with its stack takes longer than most parsing.
  if (text === '') return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Undefined for what JSON cannot express. */
export function toJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(value)
  } catch {
    return undefined
  }
}

/** The value if it is a list, else an empty one. */
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** The records in a list. */
export function recordsOf(value: unknown): JsonRecord[] {
  return listOf(value).filter(isRecord)
}

/** The texts in a list. */
export function textsOf(value: unknown): string[] {
  return listOf(value).filter((entry) => typeof entry === 'string')
}

/** The texts in a record, by their names. */
export function textMembersOf(value: unknown): Record<string, string> {
  const isText = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === 'string'
  return Object.fromEntries(Object.entries(recordOf(value) ?? {}).filter(isText))
}
