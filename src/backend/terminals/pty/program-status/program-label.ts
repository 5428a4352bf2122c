/*
 * Derives a short label from the words of a command line alone, without looking at files or
 * processes. `programLabel` picks a path by the base name of the first word. A shell's `-c` text
 * is split into words and goes through `programLabel` again, an interpreter's options are skipped
 * up to its script, and other programs keep their own name. Most paths end in `withSubcommand`,
 * which may add one or two words.
 */
import { posix } from 'node:path'

const shells = new Set(['sh', 'bash', 'zsh', 'fish', 'dash', 'ksh', 'tcsh', 'csh', 'nu', 'pwsh', 'powershell'])

interface Interpreter {
  /**
   * Options followed by code instead of a file. The label is then the interpreter's name, and the
   * code stays out of it.
   */
  inlineCode: readonly string[]
  /**
   * Options that take the next word as their value. If one is missing here, its value is mistaken
   * for the script.
   */
  optionsWithValue?: readonly string[]
  runsModules?: true
  /** Whether it also starts tasks and tools by name. */
  isLauncher?: true
}

const javaScript = {
  inlineCode: ['-e', '--eval', '-p', '--print'],
  optionsWithValue: ['-r', '--require', '--import', '--loader', '-C', '--conditions', '--env-file'],
}
const python: Interpreter = { inlineCode: ['-c'], optionsWithValue: ['-W', '-X'], runsModules: true }

const interpreters = new Map<string, Interpreter>([
  ['node', javaScript],
  ['tsx', javaScript],
  ['ts-node', javaScript],
  ['bun', { ...javaScript, isLauncher: true }],
  ['deno', { inlineCode: ['eval'], optionsWithValue: ['-c', '--config'], isLauncher: true }],
  ['python', python],
  ['python2', python],
  ['python3', python],
  ['ruby', { inlineCode: ['-e'], optionsWithValue: ['-I', '-r'] }],
  ['perl', { inlineCode: ['-e', '-E'], optionsWithValue: ['-I'] }],
  ['php', { inlineCode: ['-r'], optionsWithValue: ['-d', '-c'] }],
])

const scriptExtension = /\.(?:[cm]?[jt]s|[jt]sx|py|rb|pl|php|sh)$/
/** How many shells within shells are looked through. */
const maxDepth = 4
const maxWordLength = 24

/** A short name for a command line: what runs, rather than what runs it. */
export function programLabel(args: readonly string[], depth = 0, join = false): string {
  const [first] = args
  if (!first) return ''
  // Login shells are started with a dash before their name.
  const name = posix.basename(first).replace(/^-/, '')
  if (shells.has(name)) return labelInShell(name, args, { depth, join })
  const interpreter = interpreters.get(name)
  return interpreter ? labelOfScript(name, args, interpreter) : withSubcommand(name, args, 1)
}

function labelInShell(shell: string, args: readonly string[], { depth, join }: { depth: number; join: boolean }) {
  for (let index = 1; index < args.length; index++) {
    const arg = args[index]!
    // Also matches joined options such as `-lc`, as long as the `c` comes last.
    if (/^-[a-zA-Z]*c$/.test(arg)) {
      const command = join ? args.slice(index + 1).join(' ') : args[index + 1]
      // The limit on depth ends the recursion: shells nested deeper are named after the shell
      // itself.
      if (!command || depth >= maxDepth) return shell
      // A command of nothing but blanks has no words and gives an empty label, so the shell's name
      // steps in.
      return programLabel(splitWords(command), depth + 1, true) || shell
    }
    if (!arg.startsWith('-')) return withSubcommand(clean(posix.basename(arg)), args, index + 1)
  }
  return shell
}

function labelOfScript(name: string, args: readonly string[], interpreter: Interpreter): string {
  const { inlineCode, optionsWithValue = [], runsModules, isLauncher } = interpreter
  for (let index = 1; index < args.length; index++) {
    const arg = args[index]!
    if (inlineCode.includes(arg)) return name
    if (runsModules && arg === '-m') return withSubcommand(clean(args[index + 1] ?? name), args, index + 2)
    if (arg.startsWith('-')) {
      if (optionsWithValue.includes(arg)) index++
      continue
    }
    // A word without a slash or dot is a task. The index stays on it, so `bun run dev` keeps all
    // its words, while `bun dev.ts` becomes `dev`.
    if (isLauncher && !/[/.]/.test(arg)) return withSubcommand(name, args, index)
    const script = posix.basename(arg).replace(scriptExtension, '').replace(/-cli$/, '')
    return withSubcommand(clean(script), args, index + 1)
  }
  return name
}

function withSubcommand(label: string, args: readonly string[], index: number): string {
  const [word, next] = [args[index], args[index + 1]]
  if (!isSubcommand(word)) return label
  // `run` and `exec` say little alone, so the word after them is added if it looks like a
  // subcommand. `npm run dev:web` stays whole, but `npm run ./x` gives `npm run`.
  const words = (word === 'run' || word === 'exec') && isSubcommand(next) ? [word, next] : [word]
  return [label, ...words.map((each) => clean(each).slice(0, maxWordLength))].join(' ')
}

const isSubcommand = (word: string | undefined): word is string => word !== undefined && /^[a-z][\w:-]*$/i.test(word)

const clean = (word: string) => word.replace(/[\p{C}\s]+/gu, ' ').trim()

/** Splits a command into words as a shell does, as far as quotes go. */
function splitWords(command: string): string[] {
  const words = command.match(/(?:"(?:\\.|[^"\\])*"|'[^']*'|\\.|[^\s"'\\])+/g) ?? []
  // Just one of the three groups matches at a time and the others insert nothing, so `'a b'` and
  // `a\ b` both become `a b`.
  return words.map((word) => word.replace(/"((?:\\.|[^"\\])*)"|'([^']*)'|\\(.)/g, '$1$2$3'))
}
