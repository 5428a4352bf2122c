import { realpath } from 'node:fs/promises'
import { posix, win32 } from 'node:path'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'

export interface ShellLaunch {
  /** `argv[0]` is the program. */
  argv: readonly string[]
  env: Readonly<Record<string, string>>
  /** Positions in `argv` that hold what a person wrote. */
  freeTextArgv?: readonly number[]
}

/** Variables, in upper case, that describe the process that has them, or how this back end was started. */
const notForShells = new Set([
  'NODE_CHANNEL_FD',
  'NODE_CHANNEL_SERIALIZATION_MODE',
  'NODE_UNIQUE_ID',
  'ORVANE_DEV_INSTANCE',
  'ORVANE_E2E',
  'ORVANE_PAGES_SERVER',
  '__QM_NODE_LINK',
])

/**
 * Removes all paths to the application's own files from a shell's launch. The shell may outlive the application, and an
 * update replaces those files. When a shell can't do without them, the launch is refused.
 */
export async function scrubShellLaunch(
  { argv, env, freeTextArgv = [] }: ShellLaunch,
  installRoot: string,
  platform = process.platform,
): Promise<{ argv: readonly string[]; env: Record<string, string> }> {
  const rules = platform === 'win32' ? win32 : posix
  const realOf = (path: string) => realpath(path).catch(() => rules.resolve(path))
  const roots = [...new Set([rules.resolve(installRoot), await realOf(installRoot)])]
  const isInside = (path: string) => roots.some((root) => holdsPath(root, rules.resolve(path), rules))
  const names = createReferenceTest(roots, platform)

  const kept: Record<string, string> = {}
  for (const [name, value] of Object.entries(env)) {
    if (name.toUpperCase() === 'PATH') {
      const folders = value.split(rules.delimiter).filter((folder) => folder !== '' && !isInside(folder))
      kept[name] = folders.join(rules.delimiter)
    } else if (!notForShells.has(name.toUpperCase()) && !names(value)) kept[name] = value
  }

  const [command] = argv
  if (!command) throw new Error('Shell launch has no command')
  const isReplaceable = rules.isAbsolute(command) && isInside(await realOf(command))
  if (isReplaceable || argv.some((arg, index) => index > 0 && !freeTextArgv.includes(index) && names(arg))) {
    throw new Error('Shell launch still references replaceable installation files')
  }
  return { argv, env: kept }
}

/**
 * Makes a test for whether a text contains the path of a file below the roots, also as part of an option or an address.
 */
function createReferenceTest(roots: readonly string[], platform: NodeJS.Platform): (text: string) => boolean {
  const written = roots.flatMap((root) => [root, encodeURI(root)])
  const patterns = written.map((root) =>
    root
      .split(/[\\/]+/)
      .map((part) => RegExp.escape(part))
      .join('[\\\\/]+'),
  )
  // A longer path may end like a root without leading there.
  const pattern = new RegExp(
    `(?:^|file:/+|[^\\w./\\\\-])(?:${patterns.join('|')})[\\\\/]`,
    platform === 'win32' ? 'i' : '',
  )
  return (text) => pattern.test(text)
}
