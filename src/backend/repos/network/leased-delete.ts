/*
 * Removes a remote branch by a push with a lease, so that commits which arrived there since the
 * check are not lost. After a refused lease it looks at the remote, to tell a branch that moved
 * from one already gone. Both commands run inside `withRemote`, with the environment, time limit
 * and cancellation that it provides.
 */
import type { PublishTarget } from '#common/git/network.ts'
import { isFullSha } from '#common/git/revisions.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { failureOutput } from '#backend/git/errors/failure-output.ts'
import { PushError } from '#backend/git/errors/network-errors.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { runGit } from '../facade/run-git.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'

/** Deletes a branch on its remote, but only while it points to the commit that was checked. One that is gone counts as deleted. */
export function deleteRemoteBranchAt(
  { lib, remoteAccess }: Pick<GitServiceParts, 'lib' | 'remoteAccess'>,
  repo: RepositoryHandle,
  { remote, branch }: PublishTarget,
  expectedSha: string,
): Promise<'deleted' | 'moved'> {
  return remoteAccess.withRemote(repo, remote, 'user', async ({ env, timeout, cancellation: signal }) => {
    refuseOptionLike(remote)
    if (!isValidRefName(branch) || !isFullSha(expectedSha))
      throw invalidRequest('A lease needs a valid branch name and a full commit id.')
    const ref = headsPrefix + branch
    try {
      // Nothing before the colon makes this push a deletion.
      const args = ['push', `--force-with-lease=${ref}:${expectedSha}`, remote, `:${ref}`]
      await runGit(lib, repo.path, args, { env, timeout, signal })
      return 'deleted'
    } catch (err) {
      if (!(err instanceof GitError)) throw err
      // Only these two refusals can mean moved or gone; any other failure of git ends here as a
      // `PushError`.
      if (!/\(stale info\)|remote ref does not exist/.test(failureOutput(err).stderr))
        throw new PushError({ reason: findFailureReason('push', err) ?? 'other', branch, remote }, err)
    }
    // Git calls the lease stale also when somebody has deleted the branch already.
    const { stdout } = await runGit(lib, repo.path, ['ls-remote', '--refs', remote, ref], {
      env,
      timeout,
      signal,
    })
    if (stdout !== '') return 'moved'
    // This push removed nothing, so the local copy of the branch is dropped separately, and only
    // while it has the checked commit. A failure is ignored, as the remote branch is gone either
    // way.
    await repo.refs.deleteReference(`${remotesPrefix}${remote}/${branch}`, { expected: expectedSha }).catch(() => {})
    return 'deleted'
  })
}
