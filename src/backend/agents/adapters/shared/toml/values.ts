/** TOML values and keys, as far as the configuration files of agent programs need them. */

const quoted = /"""(?:\\[^]|[^\\])*?"{3,5}|'''[^]*?'{3,5}|"(?:\\.|[^"\\\n])*"|'[^'\n]*'/y
const escapes: Record<string, string> = { b: '\b', t: '\t', n: '\n', f: '\f', r: '\r', e: '\x1b' }

/** The string that begins at `at`, with its quotes. */
function quotedAt(text: string, at: number): string | undefined {
  quoted.lastIndex = at
  return quoted.exec(text)?.[0]
}

/** The next of the `stops` that stands outside of strings, brackets and comments; without one, the text's length. */
export function findOutside(text: string, from: number, stops: string): number {
  let depth = 0
  for (let at = from; at < text.length; at++) {
    const char = text[at]!
    if (depth <= 0 && stops.includes(char)) return at
    if (char === '"' || char === "'") at += (quotedAt(text, at)?.length ?? 1) - 1
    else if (char === '[' || char === '{') depth++
    else if (char === ']' || char === '}') depth--
    else if (char === '#') at = (text.indexOf('\n', at) + 1 || text.length + 1) - 2
  }
  return text.length
}

function splitOutside(text: string, separator: string): string[] {
  const parts: string[] = []
  for (let from = 0, end = 0; from < text.length; from = end + 1) {
    end = findOutside(text, from, separator)
    parts.push(text.slice(from, end).replace(/^(?:\s|#.*)*/, ''))
  }
  return parts
}

/** The text of a string; undefined for any other value. */
export function tomlString(raw: string | undefined): string | undefined {
  const literal = raw && quotedAt(raw, 0)
  if (!literal) return undefined
  const isMultiline = /^("""|''')/.test(literal)
  const body = isMultiline ? literal.slice(3, -3).replace(/^\r?\n/, '') : literal.slice(1, -1)
  if (literal.startsWith("'")) return body
  return body.replace(/\\(?:(u[\da-fA-F]{4}|U000[\da-fA-F]{5})|\s+|(.))/g, (_all, code?: string, char?: string) =>
    code ? String.fromCodePoint(Number.parseInt(code.slice(1), 16)) : char ? (escapes[char] ?? char) : '',
  )
}

export function tomlBoolean(raw: string | undefined): boolean | undefined {
  return raw?.startsWith('true') ? true : raw?.startsWith('false') ? false : undefined
}

/** The parts between the brackets that open the value. */
const itemsOf = (raw: string | undefined, [open, close]: '[]' | '{}') =>
  raw?.startsWith(open!) ? splitOutside(raw.slice(1, findOutside(raw, 1, close!)), ',') : []

/** The strings in an array. */
export const tomlStrings = (raw: string | undefined): string[] =>
  itemsOf(raw, '[]').flatMap((item) => tomlString(item) ?? [])

/** The keys of an inline table, each with its raw value. */
export function tomlInlineTable(raw: string | undefined): Map<string, string> {
  const entries = new Map<string, string>()
  for (const item of itemsOf(raw, '{}')) {
    const equals = findOutside(item, 0, '=')
    const key = parseTomlPath(item.slice(0, equals))?.join('.')
    if (key !== undefined && !entries.has(key)) entries.set(key, item.slice(equals + 1).trim())
  }
  return entries
}

/** The keys of a dotted path; undefined when one is neither bare nor a string. */
export function parseTomlPath(text: string): string[] | undefined {
  const keys = splitOutside(text, '.').map((key) => (/^[\w-]+\s*$/.test(key) ? key.trim() : tomlString(key)))
  return keys.length > 0 && keys.every((key) => key !== undefined) ? keys : undefined
}

/** Writes a string. JSON's escapes are TOML's too, but JSON leaves the delete character as it is. */
export const formatTomlString = (text: string) => JSON.stringify(text.toWellFormed()).replaceAll('\x7f', '\\u007f')

export const formatTomlKey = (key: string) => (/^[\w-]+$/.test(key) ? key : formatTomlString(key))

export const formatTomlStrings = (texts: readonly string[]) => `[${texts.map(formatTomlString).join(', ')}]`
