import { win32 } from 'node:path'
import { psQuote } from '#backend/remote/install/windows/powershell.ts'

type Quoting = (path: string) => string

const isPlain = (path: string) => /^[\w@%+=:,./-]+$/.test(path)
const posixQuoting: Quoting = (path) => (isPlain(path) ? path : `'${path.replaceAll("'", `'\\''`)}'`)
/** Quotes a path for fish, where a backslash within quotes acts before a quote and before another backslash. */
const fishQuoting: Quoting = (path) => (isPlain(path) ? path : `'${path.replace(/[\\']/g, '\\$&')}'`)
const cmdQuoting: Quoting = (path) => `"${path}"`

const quotings = new Map<string, Quoting>([
  ['fish', fishQuoting],
  ['powershell', psQuote],
  ['pwsh', psQuote],
  ['cmd', cmdQuoting],
])

export const shellNameOf = (shell: string): string => win32.basename(shell).replace(/\.exe$/i, '')

/**
 * A path as it must be typed into a shell. Undefined for one that can't be quoted: a control character in it would act,
 * and Windows' command prompt replaces names between percent signs even in quotes.
 */
export function quoteForShell(path: string, shell: string): string | undefined {
  const quote = quotings.get(shellNameOf(shell).toLowerCase()) ?? posixQuoting
  // oxlint-disable-next-line no-control-regex -- these are what can't be typed
  const isUntamed = /[\u0000-\u001f\u007f]/.test(path) || (quote === cmdQuoting && /[%!"]/.test(path))
  return isUntamed ? undefined : quote(path)
}
