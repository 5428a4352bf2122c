import { isAbsolutePath, resolvePath } from '../paths.ts'
import type { GitCommandLine } from './command-line.ts'
import { UntrustedPathError } from './errors.ts'

/** The variables that choose whose configuration and hooks count. An index or objects kept elsewhere are only data. */
const gitPathVariables = /^GIT_(?:DIR|WORK_TREE|COMMON_DIR)$/i

/** Every path whose repository a command would use. */
export function* pathsToTrust(
  cwd: string | undefined,
  { verb, rest, pathOverride, gitDir, workTree }: GitCommandLine,
  env: NodeJS.ProcessEnv | undefined,
): Generator<string> {
  // `clone`, `init` and `config --global` make a repository or read the person's own settings, and take nothing from the folder that they run in.
  const ignoresFolder = verb === 'clone' || verb === 'init' || (verb === 'config' && !cwd && rest.includes('--global'))
  const hasAbsoluteOverride = pathOverride !== undefined && isAbsolutePath(pathOverride)
  const start = hasAbsoluteOverride ? resolvePath(pathOverride) : resolveWorkingFolder(cwd)
  const base = resolvePath(start, pathOverride ?? '')
  if (!ignoresFolder) yield* new Set([start, base])

  const named = Object.entries(env ?? {}).flatMap(([name, value]) => (gitPathVariables.test(name) ? [value] : []))
  for (const path of [gitDir, workTree, ...named]) if (path) yield resolvePath(base, path)
}

function resolveWorkingFolder(cwd: string | undefined): string {
  try {
    return resolvePath(cwd || process.cwd())
  } catch {
    throw new UntrustedPathError()
  }
}
