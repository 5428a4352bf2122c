import { stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { invalidRequest } from '#common/server/coded-error.ts'
import { toGitCommandError } from '../errors/to-git-command-error.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

/** Raises what the work raises as a coded error. */
export async function withCodedErrors<Result>(
  lib: GitLibrary,
  repoPath: string,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await work()
  } catch (err) {
    throw toGitCommandError(err, repoPath, lib.untrustedLocations)
  }
}

/**
 * Makes an operation of the git service, which takes a path first. An untrusted or vanished folder is refused before the
 * work begins, also where it would run no git or would answer a neutral value; every failure leaves as a coded error.
 */
export function repositoryOperation<Args extends unknown[], Result>(
  lib: GitLibrary,
  work: (repo: RepositoryHandle, ...args: Args) => Promise<Result>,
): (repoPath: string, ...args: Args) => Promise<Result> {
  return (repoPath, ...args) =>
    withCodedErrors(lib, repoPath, async () => {
      if (!isAbsolute(repoPath)) throw invalidRequest(`The path of a repository must be absolute: ${repoPath}`)
      lib.provider.git.assertPathTrusted(repoPath)
      await stat(repoPath)
      const repo = await lib.open(repoPath)
      return lib.provider.git.asOne(() => work(repo, ...args))
    })
}
