import { findUserShell } from '#backend/foundation/processes/user-shell.ts'
import { wrapHostLaunch } from '#backend/foundation/processes/host-launch.ts'
import { isFlatpakSandbox } from '#backend/foundation/processes/process-table.ts'

/** Variables for a terminal's environment. One without a value is removed. */
export type ExtraEnv = Readonly<Record<string, string | undefined>>

export interface TerminalLaunchOptions {
  /** The environment that was prepared for shells. */
  environment?: NodeJS.ProcessEnv
  flatpak?: boolean
  platform?: NodeJS.Platform
}

/**
 * Variables that describe the process that has them, and not the person: our own settings, the terminal or multiplexer
 * from which Orvane was started, and options of its runtime.
 */
const notForTerminals =
  /^(ORVANE_.*|NODE_OPTIONS|NODE_CHANNEL_.*|TERM|COLORTERM|TERM_PROGRAM.*|TERM_SESSION_ID|TERMCAP|TMUX|TMUX_PANE|STY|WINDOW|WINDOWID|COLUMNS|LINES|VTE_VERSION|KITTY_.*|ITERM_.*|WT_.*)$/

/** Variables that a program on the host needs from inside a Flatpak sandbox. */
const forwardedVariables = ['TERM', 'COLORTERM', 'FORCE_HYPERLINK', 'KITTY_WINDOW_ID', 'LANG', 'LC_ALL', 'LC_CTYPE']

export function buildTerminalLaunch(
  command: string,
  args: readonly string[],
  extraEnv: ExtraEnv = {},
  { environment = process.env, flatpak = isFlatpakSandbox(), platform = process.platform }: TerminalLaunchOptions = {},
): { command: string; args: string[]; env: Record<string, string> } {
  const inherited = Object.entries(environment).filter(([name]) => !notForTerminals.test(name))
  const env = definedOnly([...inherited, ...Object.entries(extraEnv)], platform)
  env.TERM ??= 'xterm-256color'
  env.COLORTERM ??= 'truecolor'
  // Programs take this for a terminal with links and reports of single keys, both of which the pages have.
  env.KITTY_WINDOW_ID = '1'
  env.FORCE_HYPERLINK ??= '1'
  // Whoever is started from the Dock or as a service has no locale. Shells would drop what is typed beyond ASCII.
  const hasLocale = env.LC_ALL || env.LC_CTYPE || env.LANG
  if (!hasLocale && platform !== 'win32') env.LC_CTYPE = `${platform === 'darwin' ? 'en_US' : 'C'}.UTF-8`

  const extraNames = Object.keys(extraEnv)
  const forwardEnv = [...new Set([...forwardedVariables, ...extraNames])].filter((name) => env[name] !== undefined)
  return { ...wrapHostLaunch(command, args, { forwardEnv, flatpak }), env }
}

/**
 * The program that a terminal runs by default. On Windows the variable is looked up in two spellings, because after a
 * start from Git Bash a copy of our environment has it in capitals.
 */
export const defaultShellPath = (env: NodeJS.ProcessEnv = process.env, platform = process.platform): string =>
  platform === 'win32' ? env.ComSpec || env.COMSPEC || 'powershell.exe' : findUserShell(env)

/**
 * Makes an environment of entries; later ones win. On Windows `Path` and `PATH` are one variable, and a program that
 * gets both may fail.
 */
function definedOnly(entries: [string, string | undefined][], platform: NodeJS.Platform): Record<string, string> {
  const byName = new Map(entries.map((entry) => [platform === 'win32' ? entry[0].toUpperCase() : entry[0], entry]))
  return Object.fromEntries(byName.values().filter((entry): entry is [string, string] => entry[1] !== undefined))
}
