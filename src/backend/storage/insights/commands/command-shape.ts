import { findCommandProgram } from './programs.ts'
import { parseShellText } from './shell-text.ts'

/** Which features of a command line made an agent ask before it ran. */
export interface CommandShape {
  /** The sum of the bits in `shapeFlags` that apply. */
  flags: number
  /** How many simple commands the line consists of. */
  parts: number
}

/** The bits of `flags`. They are stored, so no bit may change its meaning. */
export const shapeFlags = {
  cd_git: 1,
  variable: 1 << 1,
  subst: 1 << 2,
  dquote_dollar: 1 << 3,
  redirect: 1 << 4,
  stderr_merge: 1 << 5,
  multi: 1 << 6,
  pipe: 1 << 7,
  heredoc: 1 << 8,
  brace_quote: 1 << 9,
  wrapper: 1 << 10,
  outside_path: 1 << 11,
  multiline: 1 << 12,
}

/** `root` is the folder in which the agent works, by which paths that lead out of it are recognised. */
export function commandShape(text: string, root: string | null): CommandShape | null {
  const { commands, redirections, features } = parseShellText(text)
  if (commands.length === 0) return null
  const programs = commands.map(findCommandProgram)
  const names = new Set(programs.map(({ name }) => name))
  const words = [...commands.flat().map((word) => word.text), ...redirections]
  const found: Partial<Record<keyof typeof shapeFlags, boolean>> = {
    cd_git: names.has('cd') && names.has('git'),
    wrapper: programs.some(({ wrapped }) => wrapped),
    brace_quote: /\{[^{}\s]*["'][^{}]*\}/.test(text),
    multiline: text.includes('\n'),
    outside_path: root !== null && words.some((word) => leadsOut(word, root)),
  }
  for (const feature of features) found[feature] = true
  const flags = Object.entries(shapeFlags).reduce(
    (sum, [name, bit]) => (found[name as keyof typeof shapeFlags] ? sum | bit : sum),
    0,
  )
  return { flags, parts: commands.length }
}

function leadsOut(word: string, root: string): boolean {
  const path = word.replaceAll('\\', '/')
  const folder = root.replaceAll('\\', '/').replace(/\/+$/, '')
  if (path.startsWith('~') || /^(?:.*\/)?\.\.(?:\/|$)/.test(path)) return true
  const isAbsolute = /^(?:\/|[A-Za-z]:\/)/.test(path)
  return isAbsolute && path !== folder && !path.startsWith(`${folder}/`)
}
