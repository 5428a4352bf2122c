import { posix, win32 } from 'node:path'
import type { ProcessRow } from './process-table.ts'
import { splitWindowsCommandLine } from './windows-command-line.ts'

/** A program that may keep running under an idle agent. What it runs in turn still counts. */
export interface HostProcess {
  /** The program's name, or that of the script which an interpreter runs; without a path or `.exe`. */
  name: string
  /** Arguments that the process must have, in any order. */
  args?: readonly string[]
}

export interface McpServerSpec {
  command: string
  args?: readonly string[]
}

/** A row of a process table, made comparable. */
export interface ProcessEntry {
  pid: number
  ppid: number
  pgid: number
  args: string
  argv: string[]
  name: string
  /** The program's name in the form in which names are compared. */
  key: string
}

const collapseBlanks = (text: string) => text.trim().replace(/\s+/g, ' ')

export function normaliseRow(row: Omit<ProcessRow, 'stat'>, isWindows: boolean): ProcessEntry {
  const { pid, ppid, pgid } = row
  const argv = isWindows ? splitWindowsCommandLine(row.args) : collapseBlanks(row.args).split(' ')
  const program = argv[0] ?? ''
  // A login shell is listed with a dash before its name.
  const name = isWindows ? win32.basename(program) : posix.basename(program).replace(/^-/, '')
  const key = isWindows ? name.toLowerCase().replace(/\.exe$/, '') : name
  return { pid, ppid, pgid, args: collapseBlanks(argv.join(' ')), argv, name, key }
}

/** The comparable name of the program or script that a path leads to, quoted or not: `"C:\bin\npx-cli.js"` is `npx`. */
export function programKey(path: string): string {
  const name = win32.basename(path.replace(/["']/g, ''))
  return name.replace(/(-cli)?\.(exe|cmd|bat|ps1|[cm]?[jt]s|py)$/i, '').toLowerCase()
}

/**
 * Whether a process runs this program. Unix lists its path without quotes, so a path with a blank in it comes in
 * several parts.
 */
export function isProgram({ argv }: ProcessEntry, key: string): boolean {
  const firstArgument = argv.findIndex((word, index) => index > 0 && /^[-/]/.test(word))
  const path = firstArgument === -1 ? argv : argv.slice(0, firstArgument)
  return path.some((word, index) => programKey(word) === key && (index === 0 || word.includes('/')))
}

const interpreters = /^(node|bun|deno|python[\d.]*|ruby|perl|php|java)$/
const shells = /^(sh|bash|zsh|fish|dash|ksh|tcsh|csh|nu|cmd|powershell|pwsh|login)$/
const programLaunchers =
  /^(npx|npm|pnpm|yarn|bunx|uv|uvx|pipx|env|sudo|doas|nohup|nice|time|timeout|setsid|stdbuf|script|systemd-run|host-spawn)$/

/**
 * Whether a process only matters for what it starts, such as `npx`, which shows as `node …/npx` until it renames
 * itself.
 */
export function isLauncher({ key, argv }: ProcessEntry): boolean {
  const program = programKey(key)
  if (shells.test(program) || programLaunchers.test(program)) return true
  return interpreters.test(program) && programLaunchers.test(programKey(argv[1] ?? ''))
}

export function matchesHostProcess(entry: ProcessEntry, host: HostProcess): boolean {
  const name = programKey(host.name)
  const isNamed =
    isProgram(entry, name) ||
    (interpreters.test(programKey(entry.key)) && entry.argv.slice(1).some((arg) => programKey(arg) === name))
  return isNamed && (host.args ?? []).every((arg) => entry.argv.includes(arg))
}

/** A command line without options. npx renames itself to `npm exec` followed by the package and that one's options. */
const withoutOptions = (commandLine: string) => commandLine.replace(/ (?:(?:-p|--package) \S+|-\S+)/g, '')

export function matchesMcpServerProcess(
  { args }: { args: string },
  server: McpServerSpec,
  isWindows = process.platform === 'win32',
): boolean {
  const fold = (text: string) => (isWindows ? text.toLowerCase() : text)
  const command = collapseBlanks(server.command)
  if (!command) return false
  const serverArgs = (server.args ?? []).map(collapseBlanks).filter(Boolean)
  const tail = serverArgs.join(' ')
  if (fold(args) === fold(collapseBlanks(`${command} ${tail}`))) return true

  const program = programKey(command)
  if (program === 'npx' && fold(withoutOptions(args)) === fold(withoutOptions(`npm exec ${tail}`))) return true
  if (!tail) return runsProgram(args, program)
  return fold(args).endsWith(fold(` ${tail}`)) && runsProgram(args.slice(0, -tail.length - 1), program)
}

/** Whether a command line without its arguments names `program`, alone or as what an interpreter or launcher runs. */
function runsProgram(commandLine: string, program: string): boolean {
  const words = commandLine.split(' ')
  if (programKey(words.at(-1) ?? '') !== program) return false
  const first = programKey(words[0] ?? '')
  return words.length === 1 || interpreters.test(first) || programLaunchers.test(first) || isPath(commandLine)
}

/**
 * Whether a text is one path. A path may hold blanks, but a blank before a dash or before the start of another path
 * begins an argument.
 */
const isPath = (text: string) => /^(\/|[a-z]:\\)/i.test(text) && !/\s(-|\/|[a-z]:\\)/i.test(text)
