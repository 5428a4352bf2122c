/*
 * Reads single text values out of YAML without a full parser, and gives null for forms it doesn't
 * handle, such as blocks, lists and aliases.
 */
import { isText } from '#common/json/checks.ts'
import { parseJson } from '#common/json/read.ts'

/** The value of one top-level key of a YAML text, where that is a plain or quoted text. */
export function readYamlScalar(text: string, key: string): string | null {
  const lines = text.split(/\r?\n/)
  const at = lines.findIndex((line) => line.startsWith(`${key}:`))
  if (at === -1) return null
  const pieces = [lines[at]!.slice(key.length + 1)]
  // Indented lines continue the value, so `Fix` followed by an indented `the bug` gives `Fix the
  // bug`.
  for (const line of lines.slice(at + 1)) {
    if (!/^[ \t]+\S/.test(line)) break
    pieces.push(line)
  }
  const value = pieces
    .map((piece) => piece.trim())
    .join(' ')
    .trim()

  if (value.startsWith('"')) {
    const decoded = parseJson(/^("(?:[^"\\]|\\.)*")(?:\s+#.*)?$/.exec(value)?.[1] ?? '')
    return isText(decoded) ? decoded : null
  }
  if (value.startsWith("'")) return /^'((?:[^']|'')*)'(?:\s+#.*)?$/.exec(value)?.[1]?.replaceAll("''", "'") ?? null
  if (/^[|>[{&*!%@`]/.test(value)) return null
  // A `#` starts a comment only after a space: `a#b # c` gives `a#b`.
  const plain = value.replace(/(?:^|\s)#.*$/, '').trimEnd()
  return ['', '~', 'null', 'Null', 'NULL'].includes(plain) ? null : plain
}
