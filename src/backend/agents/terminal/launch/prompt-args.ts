import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { terminalInitialPromptRoute } from '#backend/agents/sessions/submissions/initial-prompt-route.ts'
import { stripControlCharacters } from '../input/typed-text.ts'

/** The words of a command line that carry the first prompt. */
export interface PromptArgsPlan {
  args: string[]
  /** Positions in `args` that hold what a person wrote. */
  freeTextArgs: number[]
  /** It is too long for a command line. */
  overran: boolean
}

export interface CommandLineContext {
  /** The program and its other arguments. */
  words: readonly string[]
  platform: NodeJS.Platform
  version: string | null
  /** Keeps the text in a file of the session, and answers its path. */
  writePromptFile(text: string): string
}

/** Linux takes no word over 128 KiB, and the launch must fit into a frame of the Orbiter. */
const posixBudgetBytes = 100_000
/** Windows takes 32,767 characters in all. */
const windowsBudgetChars = 30_000

const nothing: PromptArgsPlan = { args: [], freeTextArgs: [], overran: false }

export function buildTerminalPromptArgs(adapter: AgentAdapter, text: string, line: CommandLineContext): PromptArgsPlan {
  const { terminalPromptArgs, terminalPromptFileArgs, terminalInitialPrompt } = adapter
  const prompt = stripControlCharacters(text).trim()
  const isOpen = {
    file: terminalPromptFileArgs !== undefined,
    // No quoting keeps the command interpreter from reading `%`, `^` and line breaks in what others wrote.
    argv: terminalPromptArgs !== undefined && !runsUnderCmd(line),
    typed: true,
  }
  const route = terminalInitialPrompt
    ? terminalInitialPromptRoute({ terminalInitialPrompt }, (each) => isOpen[each], line.version).route
    : (['file', 'argv'] as const).find((each) => isOpen[each])
  if (prompt === '' || route === undefined || route === 'typed') return nothing
  if (route === 'file') return { ...nothing, args: terminalPromptFileArgs!(line.writePromptFile(prompt)) }

  const args = terminalPromptArgs!(prompt)
  if (!fitsCommandLine([...line.words, ...args], line.platform)) return { ...nothing, overran: true }
  return { args, freeTextArgs: args.length > 0 ? [args.length - 1] : [], overran: false }
}

const runsUnderCmd = ({ platform, words: [program = ''] }: CommandLineContext) =>
  platform === 'win32' && /(^|[\\/])cmd(\.exe)?$|\.(cmd|bat)$/i.test(program)

function fitsCommandLine(words: readonly string[], platform: NodeJS.Platform): boolean {
  const line = words.join(' ')
  if (platform !== 'win32') return Buffer.byteLength(line) <= posixBudgetBytes
  const quoting = 2 * words.length + (line.match(/["\\]/g)?.length ?? 0)
  return line.length + quoting <= windowsBudgetChars
}
