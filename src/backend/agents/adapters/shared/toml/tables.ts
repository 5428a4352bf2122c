import { findOutside, formatTomlKey, parseTomlPath } from './values.ts'

export interface TomlTable {
  /** The names on the way to the table; empty for the root table. */
  path: string[]
  /** The raw value of each key, which `tomlString` and its kin decode. The parts of a dotted key are joined by dots. */
  entries: Map<string, string>
  /** For each key: where its line begins in the text, and where its value's last line ends. */
  spans: Map<string, { start: number; end: number }>
  /** Where the header's line begins, and where the last key's ends. */
  start: number
  end: number
}

/** Never fails: what can't be read is passed over, and so are arrays of tables with their keys. */
export const parseTomlTables = (text: string): TomlTable[] => scanToml(text).tables

/**
 * Fails for a value whose bracket is never closed: such a value takes in the rest of the file, which an edit would
 * destroy.
 */
export function refuseDamagedToml(path: string, text: string): void {
  const { unclosedKey } = scanToml(text)
  if (unclosedKey === undefined) return
  throw new Error(`${path} is not valid TOML: the value of "${unclosedKey}" never ends. Correct it, then try again.`)
}

function scanToml(text: string): { tables: TomlTable[]; unclosedKey?: string } {
  let unclosedKey: string | undefined
  const open = (path: string[], start: number, end: number): TomlTable => ({
    path,
    entries: new Map(),
    spans: new Map(),
    start,
    end,
  })
  let table: TomlTable | undefined = open([], 0, 0)
  const tables = [table]
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = text.indexOf('\n', start) + 1 || text.length
    const line = text.slice(start, end).trim()
    if (line.startsWith('[')) {
      const path = line.startsWith('[[') ? undefined : parseTomlPath(line.slice(1, findOutside(line, 1, ']')))
      table = path && open(path, start, end)
      if (table) tables.push(table)
      continue
    }
    const equals = start + findOutside(text.slice(start, end), 0, '=')
    const key = equals < end ? parseTomlPath(text.slice(start, equals))?.join('.') : undefined
    if (key === undefined) continue
    end = Math.min(findOutside(text, equals + 1, '\n') + 1, text.length)
    if (end === text.length && findOutside(`${text}\n`, equals + 1, '\n') > text.length) unclosedKey = key
    if (!table) continue
    table.end = end
    if (table.entries.has(key)) continue
    table.entries.set(key, text.slice(equals + 1, end).trim())
    table.spans.set(key, { start, end })
  }
  return { tables, unclosedKey }
}

export const isTableUnder = (table: TomlTable, path: readonly string[]) =>
  path.every((key, index) => table.path[index] === key)

export const findTomlTable = (tables: readonly TomlTable[], path: readonly string[]) =>
  tables.find((table) => table.path.length === path.length && isTableUnder(table, path))

const lineEndOf = (text: string) => (text.includes('\r\n') ? '\r\n' : '\n')

/**
 * Appends a table, whose `lines` must begin with a header. The file's last line is ended first: a header glued to it
 * would spoil the file.
 */
export function appendTomlLines(text: string, lines: readonly string[]): string {
  const eol = lineEndOf(text)
  const gap = text === '' ? '' : text.endsWith('\n') ? eol : eol + eol
  return text + gap + lines.join(eol) + eol
}

export const formatTomlHeader = (path: readonly string[]) => `[${path.map(formatTomlKey).join('.')}]`

/**
 * Sets one key to a raw value, in a new table if need be; every other line stays. Fails for a table that is written as
 * the value of a key, because a header beside that makes the file invalid.
 */
export function setTomlKey(text: string, path: readonly string[], key: string, raw: string): string {
  const tables = parseTomlTables(text)
  const table = findTomlTable(tables, path)
  const line = `${formatTomlKey(key)} = ${raw}`
  if (!table) {
    refuseInlineTable(tables, path)
    return appendTomlLines(text, [formatTomlHeader(path), line])
  }
  const { start, end } = table.spans.get(key) ?? { start: table.end, end: table.end }
  const eol = lineEndOf(text)
  return text.slice(0, start) + (start > 0 && text[start - 1] !== '\n' ? eol : '') + line + eol + text.slice(end)
}

export function removeTomlKey(text: string, path: readonly string[], key: string): string {
  const span = findTomlTable(parseTomlTables(text), path)?.spans.get(key)
  return span ? text.slice(0, span.start) + text.slice(span.end) : text
}

/** Fails when a key, not a header, defines the table or one that holds it. */
export function refuseInlineTable(tables: readonly TomlTable[], path: readonly string[]): void {
  const wanted = `${path.join('.')}.`
  for (const table of tables) {
    if (table.path.length >= path.length) continue
    for (const key of table.entries.keys()) {
      const defined = `${[...table.path, key].join('.')}.`
      if (wanted.startsWith(defined) || defined.startsWith(wanted)) {
        throw new Error(`${defined.slice(0, -1)} is written as a value, not as a table. Change the file by hand.`)
      }
    }
  }
}

/** Removes a table and those under it. Comments that follow a table's last key belong to the next table, and stay. */
export function removeTomlTables(text: string, path: readonly string[]): string {
  const doomed = parseTomlTables(text).filter((table) => isTableUnder(table, path))
  return doomed.reduceRight(
    (rest, { start, end }) => rest.slice(0, start).replace(/(?<=\n)\r?\n$/, '') + rest.slice(end),
    text,
  )
}
