import { decodeQuotedPath } from '#common/text/quoted-path.ts'

/** Undoes git's C-style quoting. A path without quotes, or with broken ones, stays as it is. */
export function unquotePath(text: string): string {
  return (text.startsWith('"') && decodeQuotedPath(text, 0)?.value) || text
}

const escapes: Record<string, string> = {
  '\x07': 'a',
  '\b': 'b',
  '\t': 't',
  '\n': 'n',
  '\v': 'v',
  '\f': 'f',
  '\r': 'r',
  '"': '"',
  '\\': '\\',
}

/** Quotes a path as git does with `core.quotePath` off: only for a quote, a backslash or a control character. */
export function quotePath(path: string): string {
  const escaped = path.replace(
    /[^ -~\u0080-\uffff]|["\\]/g,
    (character) => `\\${escapes[character] ?? character.charCodeAt(0).toString(8).padStart(3, '0')}`,
  )
  return escaped === path ? path : `"${escaped}"`
}

/** Two paths with `separator` between them, of which each may be quoted. */
export function splitPathPair(text: string, separator: string): [string, string] | undefined {
  const first = text.startsWith('"') ? decodeQuotedPath(text, 0) : undefined
  if (first) {
    if (!text.startsWith(separator, first.end)) return undefined
    return [first.value, unquotePath(text.slice(first.end + separator.length))]
  }
  // A plain path holds no quote, so a quoted second path tells exactly where the first ends.
  const beforeQuote = text.indexOf(`${separator}"`)
  const at = beforeQuote < 0 ? text.indexOf(separator) : beforeQuote
  return at < 0 ? undefined : [text.slice(0, at), unquotePath(text.slice(at + separator.length))]
}
