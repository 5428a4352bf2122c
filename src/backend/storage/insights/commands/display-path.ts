/** What is known of a machine for shortening paths. */
export interface PathContext {
  home: string
  /** Folders under the home folder that may be named in a path. */
  dirs: readonly string[]
  /** The folder in which the agent's program keeps its settings. */
  configDir: string | null
}

/** Segments that could be the name of a person or of a secret file. */
const unsafeSegment = /^\.env|secret|credential|password|token|\.pem$|\.key$|^id_[a-z0-9]+$|^\.\.$/i

/**
 * A path in the form in which it may be counted: relative to the worktree, or to what is known of the home folder. Null
 * for any other path.
 */
export function relativizeCommandPath(
  path: string,
  worktree: string | null,
  { home, dirs, configDir }: PathContext,
): string | null {
  const file = slashed(path)
  const inWorktree = worktree === null ? null : relativeTo(worktree, file)
  const inHome = relativeTo(home, file)
  const isShownDir = inHome !== null && dirs.some((dir) => inHome === dir || inHome.startsWith(`${dir}/`))
  const inConfig = configDir === null ? null : relativeTo(configDir, file)
  let shown: string | null = null
  if (inWorktree) shown = inWorktree
  else if (isShownDir) shown = `~/${inHome}`
  else if (inConfig) shown = `~/${slashed(configDir!).split('/').at(-1)}/${inConfig}`
  return shown === null || shown.split('/').some((segment) => unsafeSegment.test(segment)) ? null : shown
}

const slashed = (path: string) => path.replaceAll('\\', '/').replace(/(?<=[^/])\/+$/, '')

/** The path within the folder: empty for the folder itself, null for a path outside. */
function relativeTo(folder: string, path: string): string | null {
  const root = slashed(folder)
  if (path === root) return ''
  return path.startsWith(`${root}/`) ? path.slice(root.length + 1) : null
}
