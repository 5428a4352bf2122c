/*
 * Reads and changes the link between a local branch and its remote one. A rename with its remote
 * branch runs in a fixed order: check everything, rename here, push the new name, then delete the
 * old one at the tip that was checked. Each step that fails leaves the earlier ones in place, and
 * its message says how far things got. The reads of what was pushed share one lookup, which finds
 * the remote-tracking ref of the checked-out branch.
 */
import type { BranchRenameRequest, UpstreamErrorCode } from '#common/git/merge-targets.ts'
import type { PublishTarget } from '#common/git/network.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { BranchError } from '#backend/git/errors/ref-errors.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import { getRef } from '#backend/git/providers/refs/ref-list.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { commandFailed, GitCommandError, hasGitErrorCode } from '../errors/git-command-error.ts'
import { withHint } from '../errors/reason-mappings.ts'
import { toGitCommandError } from '../errors/to-git-command-error.ts'
import { withinBudget } from '../facade/read-budget.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { deleteRemoteBranchAt } from '../network/leased-delete.ts'
import { findPublishTarget, findPushDestination } from '../network/push.ts'
import type { GitServiceParts } from './parts.ts'

/**
 * Used for setting an upstream, where the code tells an invalid name, a missing remote branch and
 * a failure apart. Renaming raises `commandFailed` errors instead.
 */
class UpstreamError extends CodedError {
  override name = 'UpstreamError'

  constructor(code: UpstreamErrorCode, message: string) {
    super(code, message)
  }
}

export interface BranchTracking {
  /** The upstream's short name. */
  ref: string
  gone: boolean
  /** The remote and its branch are null where a local branch is tracked. */
  remote: string | null
  branch: string | null
}

/** Only there a hook or a remote says why it refuses. */
const outputOf = (cause: CodedError) => (cause instanceof GitCommandError ? cause.stderr : undefined)

/**
 * For the remote `origin` and the branch `topic` this gives `refs/remotes/origin/topic`.
 */
const trackingRefOf = ({ remote, branch }: PublishTarget) => `${remotesPrefix}${remote}/${branch}`

async function checkUpstream(repo: RepositoryHandle, upstream: string): Promise<void> {
  // The slash matters: with a remote `origin`, the upstream `origin2/main` must not pass as one of
  // its branches.
  if (!(await repo.remotes.getRemoteNames()).some((remote) => upstream.startsWith(`${remote}/`)))
    throw new UpstreamError('upstream-not-found', 'No remote of that name exists.')
  // `Boolean` keeps two outcomes apart: false means that the ref does not exist, and undefined
  // that the time ran out before there was an answer.
  const exists = await withinBudget(async (signal) =>
    Boolean(await repo.refs.validateReference(remotesPrefix + upstream, { force: true }, signal)),
  )
  if (exists === undefined) throw new UpstreamError('upstream-failed', 'Checking the upstream timed out.')
  if (!exists) throw new UpstreamError('upstream-not-found', 'That remote branch does not exist.')
}

/** The remote branch that a rename may delete, and the tip at which it may. */
async function planRemoteRename(
  repo: RepositoryHandle,
  local: _GitBranch,
  newBranch: string,
): Promise<PublishTarget & { sha: string }> {
  const unavailable = () => commandFailed('Cannot rename the remote branch because the remote branch is unavailable')
  if (!local.upstream?.name || local.upstream.missing) throw unavailable()
  const { name, remote, remoteBranch: branch } = local.upstream
  if (!remote || !branch) throw commandFailed(`Cannot parse upstream branch '${name}'`)

  // A branch that was started from `origin/main` tracks it, and that is not its own remote branch.
  const own = await findPushDestination(repo, local)
  // The tip as last fetched. The remote may have moved on since, which only the deletion finds
  // out.
  const sha = await repo.refs.validateReference(trackingRefOf({ remote, branch }), { force: true })
  if (own?.remote !== remote || !sha) throw unavailable()
  // The old remote branch is deleted in the end, so its tip has to be contained in the local
  // branch. Otherwise commits that exist only there would lose their branch.
  if (!(await repo.commits.isAncestorOf(sha, local.refName)))
    throw commandFailed(
      `Cannot rename the remote branch because ${name} has commits that ${local.name} lacks; pull first`,
    )
  const namesake = trackingRefOf({ remote, branch: newBranch })
  // When the remote branch has the new name already, the ref found here would be its own, so the
  // check is skipped.
  if (branch !== newBranch && (await repo.refs.validateReference(namesake, { force: true })))
    throw commandFailed(`Cannot rename the remote branch because ${remote}/${newBranch} already exists`)
  return { remote, branch, sha }
}

/** The remote-tracking ref of where the checked-out branch is pushed, also when it was pushed without an upstream. */
async function findPushedRef(repo: RepositoryHandle): Promise<{ ref: string; sha: string } | undefined> {
  const branch = await repo.branches.getBranch()
  // The push destination goes first, and the publish target is asked for only when there is none.
  const target = branch && ((await findPushDestination(repo, branch)) ?? (await findPublishTarget(repo, branch)))
  // A target whose ref is not among the known refs has no sha, and the caller gets undefined.
  const sha = target && getRef(await repo.refs.getRefs(), trackingRefOf(target))?.objectname
  return sha ? { ref: trackingRefOf(target), sha } : undefined
}

/** What a branch tracks, what was pushed of it, and renaming it here and there. */
export function createUpstreamOperations(parts: Pick<GitServiceParts, 'lib' | 'logger' | 'remoteAccess'>) {
  const { lib, logger, remoteAccess } = parts

  // Runs after the rename, when git has moved the branch's configuration to the new name. That is
  // why the key is built from `newBranch`.
  async function dropGoneUpstream(repo: RepositoryHandle, { expectedBranch, newBranch }: BranchRenameRequest) {
    const key = `branch.${newBranch}.merge`
    try {
      // Only an upstream that still bears the old branch's name is dropped. One with another name
      // stays, although it is gone as well.
      if ((await repo.config.getConfig(key)) !== headsPrefix + expectedBranch) return
      await repo.branches.setUpstreamBranch(newBranch, undefined)
    } catch (err) {
      // The branch is renamed by now, so a failure here is logged and does not fail the request.
      logger.warn('failed to drop gone upstream after branch rename', { repoPath: repo.path, newBranch, err })
    }
  }

  return {
    /** Null for a branch without an upstream. */
    branchTracking: repositoryOperation(lib, async (repo, branch: string): Promise<BranchTracking | null> => {
      const upstream = (await repo.branches.getBranch(branch))?.upstream
      if (!upstream?.name) return null
      const { name: ref, missing: gone, remote = null, remoteBranch = null } = upstream
      // A null remote makes the branch null too, even if the upstream names one.
      return { ref, gone, remote, branch: remote && remoteBranch }
    }),

    setUpstream: repositoryOperation(lib, async (repo, branch: string, upstream: string | null): Promise<void> => {
      if (!isValidRefName(branch) || (upstream !== null && !isValidRefName(upstream)))
        throw new UpstreamError('upstream-invalid', 'That is not a branch name git accepts.')
      if (upstream !== null) await checkUpstream(repo, upstream)
      // Nothing is written when the upstream is as asked. Null on both sides, removing one that
      // isn't there, counts as that.
      if (((await repo.branches.getBranch(branch, { force: true }))?.upstream?.name ?? null) === upstream) return
      try {
        await repo.branches.setUpstreamBranch(branch, upstream === null ? undefined : remotesPrefix + upstream)
      } catch (err) {
        // Only a `BranchError` gets an upstream code; other errors pass unchanged.
        throw err instanceof BranchError ? new UpstreamError('upstream-failed', err.message) : err
      }
    }),

    branchRename: repositoryOperation(lib, async (repo, request: BranchRenameRequest): Promise<string> => {
      const { expectedBranch, newBranch, renameRemote } = request
      const branch = await repo.branches.getBranch(undefined, { force: true })
      // The request was made for the branch that was checked out then, so a switch or a detached
      // HEAD in between stops it before anything changes.
      if (!branch || branch.detached || branch.name !== expectedBranch)
        throw commandFailed('Cannot rename because the checked-out branch changed; reopen the dialog and try again')
      // Planned before the local rename: if the remote branch cannot follow, this throws while the
      // local one still has its old name.
      const old = renameRemote ? await planRemoteRename(repo, branch, newBranch) : undefined

      // It has the name already when the remote failed before.
      if (newBranch !== expectedBranch) await repo.branches.renameBranch(expectedBranch, newBranch)
      // `branch` was read before the rename, so this is the upstream that the old name had.
      if (branch.upstream?.missing) await dropGoneUpstream(repo, request)
      // Where the remote branch has the new name already, deleting the old one would delete it.
      if (!old || old.branch === newBranch) return ''

      const { remote } = old
      // The empty lease: a branch of that name that was never fetched is somebody else's, and must not get our commits.
      const target = { remote, branch: newBranch, remoteBranch: newBranch, setUpstream: true, expectedRemoteSha: '' }
      // The push precedes the deletion, so if it fails the old remote branch is still there.
      await remoteAccess
        .withRemote(repo, remote, 'user', (run) => repo.operations.push(target, run))
        .catch((err: unknown) => {
          const cause = toGitCommandError(err, repo.path)
          throw commandFailed(
            hasGitErrorCode(cause, 'PUSH_LEASE_REJECTED')
              ? `The branch was renamed only here, because ${remote}/${newBranch} already exists`
              : withHint('The branch was renamed only here', cause.message),
            outputOf(cause),
          )
        })
      // `old.sha` is the tip that was found to be contained in the local branch. The deletion is
      // tied to it, so that newer commits on the remote are not removed along with it.
      const deletion = await deleteRemoteBranchAt(parts, repo, old, old.sha).catch((err: unknown) => {
        const cause = toGitCommandError(err, repo.path)
        throw commandFailed(
          withHint(`${newBranch} was pushed, but ${remote}/${old.branch} could not be deleted`, cause.message),
          outputOf(cause),
        )
      })
      // Not an exception from git but an answer, so it has to be turned into an error here. By now
      // both names exist on the remote.
      if (deletion === 'moved')
        throw commandFailed(
          `${newBranch} was pushed, but ${remote}/${old.branch} was kept because it has changed on the remote; fetch to see how`,
        )
      return ''
    }),

    readPushedSha: repositoryOperation(lib, async (repo) => (await findPushedRef(repo))?.sha ?? null),

    /** Newest first. The message of a push begins with "update by push". */
    readPushedHistory: repositoryOperation(lib, async (repo) => {
      const pushed = await findPushedRef(repo)
      return pushed ? repo.refs.getReflogEntries(pushed.ref) : []
    }),
  }
}
