import { win32 } from 'node:path'
import { invalidRequest } from '#common/server/coded-error.ts'

export type PlaceholderValues = Record<'worktree' | 'source' | 'repo' | 'repoName', string>

const placeholder = /\{\{\s*(\w+)\s*\}\}/g

export const usesPlaceholders = (line: string): boolean => line.search(placeholder) >= 0

/** Writes a value so that the shell reads it as plain text after `before`. Undefined where nothing makes sure of that. */
type Escape = (value: string, before: string) => string | undefined

/**
 * Fills a command line for a shell. Values are names of folders, which others may have chosen: none can end its quotes or
 * start a command. A placeholder of another name stays, since it may be meant for the program.
 */
export function fillPlaceholders(line: string, values: PlaceholderValues, shell: string): string {
  const name = win32
    .basename(shell)
    .replace(/\.exe$/i, '')
    .toLowerCase()
  const escape = name === 'cmd' ? escapeForCmd : /^(?:pwsh|powershell)$/.test(name) ? escapeForPowerShell : escapeForSh
  const harmless = escape === escapeForSh ? /^[\p{L}\p{N}_@+=:./-]+$/u : /^[\p{L}\p{N}_+:./\\-]+$/u
  return line.replace(placeholder, (whole, key: string, at: number) => {
    if (!Object.hasOwn(values, key)) return whole
    const value = values[key as keyof PlaceholderValues]
    if (harmless.test(value)) return value
    const escaped = /\p{Cc}/u.test(value) ? undefined : escape(value, line.slice(0, at))
    if (escaped === undefined)
      throw invalidRequest(`${whole} cannot be filled in safely at its place in the command: ${JSON.stringify(value)}`)
    return escaped
  })
}

/** The quote that is open at the end of the text, or the empty text; undefined in a construct with rules of its own. */
function findOpenQuote(before: string, escapeMark: string, ownRules: RegExp): string | undefined {
  const open = ['']
  let escapedAt: number | undefined
  for (let at = 0; at < before.length; at++) {
    const [char, quote] = [before[at]!, open.at(-1)]
    const startsWord = at - 1 !== escapedAt && /^[\s;&|(]?$/.test(before[at - 1] ?? '')
    if (quote === "'") {
      if (char === "'") open.pop()
    } else if (char === escapeMark) {
      escapedAt = ++at
      if (at === before.length) return undefined
    } else if (ownRules.test(before.slice(at))) return undefined
    else if (before.startsWith('$(', at)) {
      open.push('')
      at++
    } else if (quote === '"') {
      if (char === '"') open.pop()
    } else if (char === '"' || char === "'") open.push(char)
    else if (char === '(') open.push('')
    else if (char === ')' && open.length > 1) open.pop()
    else if (char === '#' && startsWord) at = `${before}\n`.indexOf('\n', at)
    // Its patterns end in a parenthesis that closes nothing.
    else if (startsWord && open.length > 1 && /^case\s/.test(before.slice(at))) return undefined
  }
  return open.at(-1)
}

const escapeForSh: Escape = (value, before) => {
  // Backquotes, here-documents, `$'…'`, arithmetic, a `${…}` that is more than a name, and a `$` right before the value.
  const quote = findOpenQuote(before, '\\', /^(?:`|<<|\$(?:'|\(\(|\{(?!\w+\})|$))/)
  // The backslash too stands outside the quotes, because fish reads it inside them.
  const inSingleQuotes = value.replace(/['\\]/g, "'\\$&'")
  if (quote === undefined) return undefined
  return quote === "'" ? inSingleQuotes : `${quote}'${inSingleQuotes}'${quote}`
}

const escapeForPowerShell: Escape = (value, before) => {
  const quote = findOpenQuote(before, '`', /^(?:@["']|<#|--%|[‘’‚‛“”„]|\$(?:\{|$))/)
  if (quote === undefined) return undefined
  if (quote === "'") return value.replace(/['‘’‚‛]/g, '$&$&')
  // Without quotes, a mark before each character keeps the value one word with what follows it.
  return value.replace(quote ? /[`$"“”„]/g : /[^\p{L}\p{N}_:./\\]/gu, '`$&')
}

const escapeForCmd: Escape = (value, before) => {
  // Names between percent signs are replaced even in quotes.
  if (/[%!"]/.test(value) || /\^(?:"|$)/.test(before)) return undefined
  return before.split('"').length % 2 === 0 ? value : `"${value}"`
}
