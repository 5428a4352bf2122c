import { ChunkIterator } from '#common/collections/iterators.ts'
import { ancestorsOf } from '../paths.ts'
import { gitErrorPatterns } from '../process/error-patterns.ts'
import { GitError } from '../process/errors.ts'
import type { Git } from '../process/git.ts'
import type { GitPriority } from '../process/run-options.ts'

interface Options {
  priority?: GitPriority
}

/** The path that git refused. `folderWide`: it lies behind a link or in a submodule, like the rest of its folder. */
interface Refusal {
  index: number
  folderWide: boolean
}

const pathsPerRun = 5000

/** Adds the ignored paths to `result`, as far as git answers. */
export async function checkIgnore(
  git: Git,
  repoPath: string,
  paths: readonly string[],
  result: Set<string>,
  { priority }: Options = {},
  cancellation?: AbortSignal,
): Promise<Refusal | undefined> {
  // A leading colon would begin a pathspec's magic.
  const stdin = paths.map((path) => `${path.startsWith(':') ? './' : ''}${path}\0`).join('')
  let output: string
  let refusal: GitError | undefined
  try {
    const options = { cwd: repoPath, stdin, expectedExitCodes: [1], priority, cancellation }
    output = (await git.run(options, 'check-ignore', '-v', '-n', '-z', '--stdin')).stdout
  } catch (err) {
    if (!(err instanceof GitError) || !gitErrorPatterns.pathspecRefused.test(err.stderr ?? '')) throw err
    refusal = err
    output = err.stdout ?? ''
  }

  let index = 0
  for (const [, , pattern, answered] of new ChunkIterator(output.split('\0').slice(0, -1), 4)) {
    if (answered === undefined) break
    const path = paths[index++]
    if (path !== undefined && pattern && !pattern.startsWith('!')) result.add(path)
  }
  if (!refusal) return undefined
  if (index >= paths.length) throw refusal
  return { index, folderWide: /beyond a symbolic link|in submodule/i.test(refusal.stderr ?? '') }
}

/** A path that git refuses counts as not ignored. */
export async function getIgnoredPaths(
  git: Git,
  repoPath: string,
  paths: readonly string[],
  options?: Options,
  cancellation?: AbortSignal,
): Promise<Set<string>> {
  const ignored = new Set<string>()
  for (let rest of new ChunkIterator(paths, pathsPerRun)) {
    while (rest.length > 0) {
      const refusal = await checkIgnore(git, repoPath, rest, ignored, options, cancellation)
      if (!refusal) break
      const folder = refusal.folderWide && /^.+\/(?=.)/s.exec(rest[refusal.index]!)?.[0]
      rest = rest.slice(refusal.index + 1).filter((path) => !folder || !path.startsWith(folder))
    }
  }
  return ignored
}

/** The topmost ignored folders, relative to the worktree, without those whose names a watcher would read as patterns. */
export async function getIgnoredDirectories(git: Git, repoPath: string, cancellation?: AbortSignal): Promise<string[]> {
  const flags = ['-z', '--others', '--ignored', '--exclude-standard', '--directory']
  const { stdout } = await git.run({ cwd: repoPath, cancellation }, 'ls-files', ...flags)
  // Git also lists a folder that is not ignored itself, when everything in it is.
  const candidates = stdout.split('\0').filter((entry) => entry.length > 1 && entry.endsWith('/'))
  const ignored = await getIgnoredPaths(git, repoPath, candidates, undefined, cancellation)
  const folders = new Set(
    [...ignored].filter((path) => !/[*?[\]{}()!+@\\]/.test(path)).map((path) => path.slice(0, -1)),
  )
  folders.delete('.git')
  return [...folders].filter((folder) => !ancestorsOf(folder).some((ancestor) => folders.has(ancestor))).sort()
}
