/*
 * Asks git where a folder's repository lies: its git directory, the working tree that belongs to
 * one, and the top level. The top-level query asks once, and when that fails, the error decides
 * between an unsafe repository, a folder within a git directory, and a folder that is gone. The
 * last two can lead back into the same query with a parent folder, so the answer may lie above the
 * given path.
 */
import { existsSync } from 'node:fs'
import { posix } from 'node:path'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { normalizePath, parentPath, resolvePath } from '../paths.ts'
import { gitErrorPatterns } from './error-patterns.ts'
import { GitError, isExitCode128, throwOnFailedCompletion, UntrustedPathError } from './errors.ts'
import type { Git } from './git.ts'

/** Found, with the path; false alone for a repository that git refuses as unsafe; empty for none. */
export type TopLevelAnswer = [true, string] | [false] | []

/** A folder's name may end in a blank. */
const outputLines = (output: string) => output.split(/\r?\n/).map((line) => line.trimStart())

export async function queryGitDir(git: Git, path: string): Promise<{ path: string; commonPath?: string } | undefined> {
  try {
    const { stdout } = await git.run({ cwd: path }, 'rev-parse', '--git-dir', '--git-common-dir')
    // Git may answer relative to the folder, as with `.git`, so both lines are resolved against
    // it. An empty line stays empty, since resolving it would give the folder itself.
    const [own, common] = outputLines(stdout).map((line) => line && resolvePath(path, line))
    return own ? { path: own, ...(common && common !== own && { commonPath: common }) } : undefined
  } catch (err) {
    const isNone = err instanceof GitError && gitErrorPatterns.notARepository.test(err.stderr ?? '')
    if (isNone || !existsSync(path)) return undefined
    throw err
  }
}

export async function queryWorkTreeOfGitDir(git: Git, gitDir: string): Promise<string | undefined> {
  // An unset key makes git exit with 1, which is no failure here: the output is empty, and the
  // folder's name decides.
  const { stdout } = await git.run({ cwd: gitDir, errors: 'ignore' }, 'config', '--local', '--get', 'core.worktree')
  const [configured] = outputLines(stdout)
  if (configured) return resolvePath(gitDir, configured)
  return posix.basename(normalizePath(gitDir)) === '.git' ? parentPath(gitDir) : undefined
}

export async function queryTopLevel(git: Git, path: string): Promise<TopLevelAnswer> {
  // The probe names the folder by `-C` instead of `cwd`. If it fails, the normal query below still
  // runs.
  if (!git.isPathTrusted(path) && existsSync(`${path}/HEAD`)) {
    const probe = await git.run({ configs: ['-C', path] }, 'rev-parse', '--show-cdup').catch(() => undefined)
    if (probe?.stdout.trim() === '') {
      Logger.warn(`Skipping (untrusted workspace); bare clone repository detected in '${path}'`)
      return []
    }
  }
  try {
    const [topLevel] = outputLines((await git.run({ cwd: path }, 'rev-parse', '--show-toplevel')).stdout)
    return topLevel ? [true, normalizePath(topLevel)] : []
  } catch (err) {
    if (UntrustedPathError.is(err)) return []
    if (!(err instanceof GitError) || (!isExitCode128(err) && isFolder(path))) throw err
    return explainMissingTopLevel(git, path, err)
  }
}

async function explainMissingTopLevel(
  git: Git,
  path: string,
  { stderr = '', exitCode }: GitError,
): Promise<TopLevelAnswer> {
  const unsafe = gitErrorPatterns.unsafeRepository.exec(stderr)
  if (unsafe) {
    Logger.warn(`Skipping; unsafe repository detected in '${unsafe[1] ?? unsafe[2]}'; run '${unsafe[3]}' to allow it`)
    return [false]
  }
  // In `/r/.git/hooks` of a repository that isn't bare, no root is found, so the loop below asks
  // `/r/.git` and that, in the same way, `/r`.
  if (gitErrorPatterns.mustRunInWorkTree.test(stderr)) {
    const root = await findRootOfBare(git, path)
    if (root) return [true, root]
  } else if (exitCode !== 'ENOENT' || existsSync(path)) return []

  // The nearest folder that exists gives the answer. The root of the file system ends the loop and
  // isn't asked.
  for (let folder = parentPath(path); folder !== parentPath(folder); folder = parentPath(folder)) {
    if (existsSync(folder)) return queryTopLevel(git, folder)
  }
  return []
}

async function findRootOfBare(git: Git, path: string): Promise<string | undefined> {
  const bare = await git.run({ cwd: path, errors: 'ignore' }, 'rev-parse', '--is-bare-repository')
  throwOnFailedCompletion(bare)
  if (bare.stdout.trim() !== 'true') return undefined
  const found = await queryGitDir(git, path).catch((err: unknown) => {
    if (!isExitCode128(err)) throw err
  })
  // The common directory goes first, so a linked worktree leads to its main repository. Without
  // `core.worktree`, `/r/.git` gives `/r`, and `/srv/x.git` gives itself.
  const gitDir = found?.commonPath ?? found?.path
  return gitDir && ((await queryWorkTreeOfGitDir(git, gitDir)) ?? gitDir)
}
