/*
 * Builds a function that reports a folder's branch and commit, plus the commit of one named branch
 * if asked. A path that is no folder gives undefined and a folder outside a repository gives
 * 'not-a-repository', so callers must tell both from a real answer.
 */
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { readCurrentHead } from '#backend/repos/facade/current-head.ts'
import { repositoryOperation } from '#backend/repos/facade/repository-operation.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { GitToolServices, ObservedHead } from './git-services.ts'

/**
 * Reads the checked-out commit past every cache, since an approval holds only for the commit that the person was asked
 * about.
 */
export function createHeadReader(lib: GitLibrary): GitToolServices['readHead'] {
  const read = repositoryOperation(lib, async (repo, named: string | undefined): Promise<ObservedHead> => {
    // A ref that resolves to nothing becomes null, so headSha is present even when there is no
    // commit to report.
    const shaOf = async (ref: string) => (await repo.refs.validateReference(ref, { force: true })) ?? null
    return {
      branch: (await readCurrentHead(repo)).branch,
      headSha: await shaOf('HEAD'),
      ...(named && { named: { branch: named, sha: await shaOf(`refs/heads/${named}`) } }),
    }
  })

  return async (path, branch) => {
    if (!isFolder(path)) return undefined
    try {
      return await read(path, branch)
    } catch (err) {
      // Only this code becomes an answer. Other errors go on to the caller, so a failed read can't
      // pass for a missing repository.
      if (err instanceof CodedError && err.code === 'NOT_A_REPO') return 'not-a-repository'
      throw err
    }
  }
}
