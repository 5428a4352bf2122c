import { win32 } from 'node:path'

type Quoting = (path: string) => string

const posixQuoting: Quoting = (path) => (/^[\w@%+=:,./-]+$/.test(path) ? path : `'${path.replaceAll("'", `'\\''`)}'`)
const powerShellQuoting: Quoting = (path) => `'${path.replaceAll("'", "''")}'`
const cmdQuoting: Quoting = (path) => `"${path}"`

const quotings = new Map<string, Quoting>([
  ['powershell', powerShellQuoting],
  ['pwsh', powerShellQuoting],
  ['cmd', cmdQuoting],
])

export const shellNameOf = (shell: string): string => win32.basename(shell).replace(/\.exe$/i, '')

/**
 * A path as it is typed into a shell. Undefined for one that no quotes can tame: a control character in it would act,
 * and the command prompt replaces names between percent signs even in quotes.
 */
export function quoteForShell(path: string, shell: string): string | undefined {
  const quote = quotings.get(shellNameOf(shell).toLowerCase()) ?? posixQuoting
  // oxlint-disable-next-line no-control-regex -- these are what can't be typed
  const isUntamed = /[\u0000-\u001f\u007f]/.test(path) || (quote === cmdQuoting && /[%!"]/.test(path))
  return isUntamed ? undefined : quote(path)
}
