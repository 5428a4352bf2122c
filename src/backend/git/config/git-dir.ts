/*
 * Finds where a path's git data lies and keeps the answer in `cache.gitDir`. The files are read
 * first, and git is asked only where they don't settle it and the path is trusted. A repository
 * may be closed during these reads, so a close generation taken beforehand decides whether the
 * answer may be stored.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { normalizePath, resolvePath } from '../paths.ts'
import { MissingFolderError } from '../process/errors.ts'
import { resolveGitDirUris, type GitDir } from '../process/git-dir-files.ts'
import type { SubProviderContext } from '../providers/context.ts'
import type { GitDirReader } from './types.ts'

export function createGitDirReader({ git, cache }: SubProviderContext): GitDirReader {
  /** Only git knows a submodule's superproject. */
  async function readFromFiles(path: string): Promise<GitDir | undefined> {
    const gitDir = await resolveGitDirUris(path).catch(() => undefined)
    // A git directory such as `/r/.git/modules/lib` without a common directory marks a submodule.
    // For a trusted path the answer is withheld, so that `getGitDir` turns to git for the parent.
    const isSubmodule = gitDir && !gitDir.commonUri && gitDir.uri.includes('/modules/')
    return isSubmodule && git.isPathTrusted(path) ? undefined : gitDir
  }

  /** Nothing for a folder that is gone: what is kept for a removed worktree would make it a repository of its own. */
  async function askGit(path: string): Promise<GitDir | undefined> {
    const flags = ['--git-dir', '--git-common-dir', '--show-superproject-working-tree']
    const { stdout, exitCode, completion } = await git.run({ cwd: path, errors: 'ignore' }, 'rev-parse', ...flags)
    if (completion.status === 'failed' && completion.error instanceof MissingFolderError) return undefined
    // Run in `/r`, the lines `.git`, `.git` and an empty one give the uri `/r/.git` alone: the
    // common directory is the same, and an empty line stays empty instead of resolving to the
    // folder.
    const [uri, commonUri, parentUri] = stdout.split(/\r?\n/).map((line) => line && resolvePath(path, line))
    if (exitCode === 0 && uri) {
      return { uri, ...(commonUri && commonUri !== uri && { commonUri }), ...(parentUri && { parentUri }) }
    }
    const fallback = resolvePath(path, '.git')
    const detail = `rev_parse returned ${JSON.stringify({ exitCode, stdout })}`
    Logger.log('warn', undefined, `rev-parse failed for '${path}'; falling back to '${fallback}'`, detail)
    return { uri: fallback }
  }

  /** The files are read each time: a worktree that was deleted and made again has another git directory. */
  async function getGitDir(path: string): Promise<GitDir> {
    let closeGeneration = cache.getCloseGeneration(path)
    const fromFiles = await readFromFiles(path)
    const held = cache.gitDir.get(path)
    // The parent is not compared, since the files can't supply it.
    if (held && (!fromFiles || (fromFiles.uri === held.uri && fromFiles.commonUri === held.commonUri))) return held
    if (held) {
      cache.unregisterRepoPath(path)
      // Read again, so that the unregistering just done is not taken for a close by someone else.
      closeGeneration = cache.getCloseGeneration(path)
    }
    const gitDir = fromFiles ?? (git.isPathTrusted(path) ? await askGit(path) : undefined)
    if (gitDir && cache.getCloseGeneration(path) === closeGeneration) cache.gitDir.set(path, gitDir)
    return gitDir ?? { uri: resolvePath(path, '.git') }
  }

  return {
    getGitDir,

    async resolveGitDirWithoutGit(path) {
      if (cache.gitDir.has(path)) return true
      const closeGeneration = cache.getCloseGeneration(path)
      const gitDir = await readFromFiles(path)
      // A true answer promises an entry in `cache.gitDir`, which must not be made for a closed
      // path, so this fails instead.
      if (cache.getCloseGeneration(path) !== closeGeneration) {
        throw new Error(`'${path}' was closed while its git dir was read`)
      }
      if (gitDir && !cache.gitDir.has(path)) cache.gitDir.set(path, gitDir)
      return gitDir !== undefined
    },

    async getDefaultWorktreePath(path) {
      const { commonUri } = await getGitDir(path)
      // `/r/.git` gives `/r`. A bare `/r.git` doesn't match and gives undefined.
      return commonUri ? /^(.+)\/\.git$/s.exec(commonUri)?.[1] : normalizePath(path)
    },
  }
}
