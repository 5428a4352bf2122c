import type { MessageEntry } from './catalog.ts'

export type MessageValues = Readonly<Record<string, string | number>>

/**
 * Puts values into a message. Inserted values are not scanned again, and a name without a value stays as it is, so
 * callers that put elements into a text pass `{name}` for `name` and split the result there.
 */
export function formatMessage(entry: MessageEntry, values: MessageValues = {}): string {
  const text = typeof entry === 'string' ? entry : Number(values.count) === 1 ? entry.one : entry.other
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name]) : placeholder,
  )
}
