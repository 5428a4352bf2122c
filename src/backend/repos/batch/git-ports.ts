/*
 * Implements the ports of the batch update with the git library, the database and the git service.
 * Most reads are wrapped by `repositoryOperation`, which turns a function on an opened repository
 * into one that takes a path. Sending has two routes: a push under a lease for a branch with an
 * upstream, and a publish for one without. Both are captured first and carried out later, so the
 * caller can compare and check in between.
 */
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { requireRepo } from '../catalog/registry.ts'
import { hasGitErrorCode } from '../errors/git-command-error.ts'
import { readCurrentHead } from '../facade/current-head.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import { findPublishTarget, isPushedToUpstream } from '../network/push.ts'
import { trackRemoteBranch } from '../network/tracked-branches.ts'
import type { GitService } from '../service/git-service.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { findBranchHolder } from '../worktrees/listing.ts'
import type { BatchUpdatePorts, PublishCapture } from './ports.ts'

interface Neighbours
  extends Pick<GitServiceParts, 'lib' | 'db' | 'events' | 'remoteAccess'>, Pick<BatchUpdatePorts, 'sync'> {
  git: GitService
}

/** The batch update's ports, on real repositories. */
export function createBatchUpdatePorts({ lib, db, git, events, remoteAccess, sync }: Neighbours): BatchUpdatePorts {
  // Looked up on each call, so no path is remembered here.
  const mainPath = (repoId: string) => requireRepo(db, repoId).path
  const branchHasUpstream = repositoryOperation(lib, isPushedToUpstream)

  return {
    sync,
    mainPath,
    branchHasUpstream,
    listWorktrees: (repoId) => db.listWorktrees(requireRepo(db, repoId).id),
    discoverUnregistered: (repoId) => git.worktreeDiscover(mainPath(repoId), repoId, { fresh: true }),
    syncPreferences: (repoId) => db.syncPreferences(repoId),
    emit: (run) => void events.emit('sync-batch-progress', run),
    isLeaseRejection: (error) => hasGitErrorCode(error, 'PUSH_LEASE_REJECTED'),

    readBranchTip: repositoryOperation(lib, (repo, branch: string) =>
      repo.refs.validateReference(headsPrefix + branch, { force: true }),
    ),

    branchCheckoutPath: repositoryOperation(
      lib,
      async (repo, branch: string) => (await findBranchHolder(lib, repo, branch))?.path,
    ),

    readCheckout: repositoryOperation(lib, async (repo) => {
      const [head, status, isPaused] = await Promise.all([
        readCurrentHead(repo, { sha: true }),
        repo.status.getStatus({ branch: false, force: true }),
        repo.pausedOps.hasPausedOperation(),
      ])
      // A paused operation, such as a rebase that stopped halfway, counts as dirty even when no
      // file differs, so that no update starts on top of it.
      return {
        dirty: isPaused || status.files.length > 0,
        detached: !head.branch,
        branch: head.branch,
        headSha: head.sha,
      }
    }),

    async capturePush(path, branch, sourceSha, mode, beforeSha) {
      // A missing upstream is an answer and not an exception, so the caller can report it as the
      // outcome of the push.
      if (!(await branchHasUpstream(path, branch)))
        return { outcome: 'no-upstream', error: 'No existing published upstream branch.' }
      // `beforeSha` is undefined while planning, when the branch has not been updated yet.
      return git.prepareSyncPushLease(path, { branch, expectedLocalSha: sourceSha, mode, resultSha: beforeSha })
    },

    capturePublish: repositoryOperation(lib, async (repo, branch: string) => {
      const target = await findPublishTarget(repo, await repo.branches.getBranch(branch))
      if (!target) return undefined
      // The remote's name becomes an argument of `git ls-remote` below, where a leading dash would
      // make it an option.
      refuseOptionLike(target.remote)
      // Asks the remote itself, since the local tracking refs may be out of date. The command
      // prints a line for each matching ref and nothing if there is none.
      const { stdout } = await remoteAccess.withRemote(
        repo,
        target.remote,
        'user',
        ({ env, timeout, cancellation: signal }) =>
          runGit(lib, repo.path, ['ls-remote', '--refs', target.remote, headsPrefix + target.branch], {
            env,
            timeout,
            signal,
          }),
      )
      // Any output means that the name is taken. The answer can be outdated by the time of the
      // publish, which is why `publish` pushes with an empty lease as well.
      return { remote: target.remote, remoteBranch: target.branch, blocked: stdout !== '' }
    }),

    push: (path, branch, lease, force) => git.push(path, { branch, lease, force }),

    publish: repositoryOperation(lib, async (repo, branch: string, target: PublishCapture, sha: string) => {
      const { remote, remoteBranch } = target
      // Comes before the push, so a failure here leaves the remote untouched.
      await trackRemoteBranch(lib, repo, remote, remoteBranch)
      // The empty lease: only while the remote has no such branch.
      await remoteAccess.withRemote(repo, remote, 'user', (run) =>
        repo.operations.push({ branch, remote, remoteBranch, sha, expectedRemoteSha: '' }, run),
      )
      // Set only after the push has succeeded, for example to `origin/topic`. Set earlier, a
      // refused push would leave the branch with an upstream that does not exist.
      await repo.branches.setUpstreamBranch(branch, `${remote}/${remoteBranch}`)
    }),
  }
}
