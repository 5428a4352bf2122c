import type { CommandVocabulary } from '../store/vocabulary.ts'
import { findCommandProgram, isIgnoredProgram, isShell, skipOptions, subcommandsOf } from './programs.ts'
import { parseShellText, type ShellWord } from './shell-text.ts'

/** One command of a shell command line, reduced to what it does. Arguments that could tell more are left out. */
export interface CommandStep {
  /** The program and up to two words after it. */
  chain: string[]
  /** How many words at the beginning of the chain are fixed words, such as subcommands, rather than arguments. */
  fixed: number
  /** Whether the words after the program must not be read. */
  opaque: boolean
}

const maxNestedShells = 3
const plainWord = /^[A-Za-z][\w:.-]*$/
const safeWord = /^[\w@:.+-]+$/

/** Null for a command line that must not be analysed: it holds what looks like a secret, or can't be understood. */
export function commandSteps(text: string, depth = 0): CommandStep[] | null {
  const steps: CommandStep[] = []
  for (const words of parseShellText(text).commands) {
    const { index, name, ambiguous, secret } = findCommandProgram(words)
    if (secret) return null
    if (ambiguous || index === -1 || isIgnoredProgram(name)) continue
    const rest = words.slice(index + 1)
    const nested = isShell(name) ? nestedScript(rest) : undefined
    if (nested !== undefined) {
      if (depth === maxNestedShells) continue
      const inner = commandSteps(nested, depth + 1)
      if (!inner) return null
      steps.push(...inner)
      continue
    }
    if (!/^[\w.+-]+$/.test(name)) continue
    const step = stepOf(name, rest)
    if (!step.chain.every((word) => safeWord.test(word))) return null
    steps.push(step)
  }
  return steps
}

function stepOf(program: string, words: ShellWord[]): CommandStep {
  const subcommands = subcommandsOf(program)
  const { index, clear } = skipOptions(words, 0, subcommands ?? {})
  const chain = [program]
  const isPlain = (word: ShellWord | undefined) => word !== undefined && !word.quoted && plainWord.test(word.text)
  let next = index
  const take = () => chain.push(words[next++]!.text)
  if (!clear) return { chain, fixed: 1, opaque: true }
  if (subcommands && isPlain(words[next])) {
    take()
    if (subcommands.runsScripts && chain[1] === 'run' && isPlain(words[next])) take()
  }
  const fixed = chain.length
  const longest = subcommands && !subcommands.short ? 3 : 2
  while (chain.length < longest && isPlain(words[next])) take()
  return { chain, fixed, opaque: false }
}

/** The script that a shell is given as a text, as in `bash -lc "…"`. */
function nestedScript(words: readonly ShellWord[]): string | undefined {
  const option = words.findIndex(({ text }) => /^-[a-z]*c$/.test(text))
  return option === -1 ? undefined : words[option + 1]?.text
}

/** Stands between the commands of a chain in the subject of a tool call. */
export const stepSeparator = ' | '

/** What a command line is counted under; undefined when nothing of it can be told. */
export function commandSubject(
  steps: readonly CommandStep[] | null | undefined,
  vocabulary: CommandVocabulary,
): string | undefined {
  if (!steps?.length) return undefined
  return `execute:${steps.map((step) => stepLabel(step, vocabulary)).join(stepSeparator)}`
}

/** Names a step: its fixed words, and those after them that are known not to be arguments. */
function stepLabel({ chain, fixed, opaque }: CommandStep, vocabulary: CommandVocabulary): string {
  let length = fixed
  while (!opaque && length < chain.length) {
    if (!vocabulary.knows(chain.slice(0, length).join(' '), chain[length]!)) break
    length += 1
  }
  return chain.slice(0, length).join(' ')
}
