/*
 * Works out the terms of a later force push. It checks that the local branch still stands at the
 * expected commit and has a published upstream, reads that upstream's tip from the remote itself,
 * and hands the tip back as the lease. In rebase mode the tip must also be one that the local
 * branch contains or once stood at. These obstacles come back as outcomes with a text.
 */
import type { FetchIntent, PushLease } from '#common/git/network.ts'
import { isFullSha } from '#common/git/revisions.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { runGit, type RunGitOptions } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { RemoteAccess } from './remote-access.ts'

export type PushLeaseAnswer =
  | { outcome: 'ready'; lease: PushLease }
  | { outcome: 'no-upstream' | 'push-rejected'; error: string }

export interface PushLeaseRequest {
  branch: string
  expectedLocalSha: string
  mode: 'rebase' | 'merge'
  /** What the rebase made of the branch. */
  resultSha?: string
  intent?: FetchIntent
}

/** Asks the remote where the branch is now, so that a later force push replaces that and nothing newer. */
export async function prepareSyncPushLease(
  lib: GitLibrary,
  remoteAccess: RemoteAccess,
  repo: RepositoryHandle,
  { branch: name, expectedLocalSha, mode, resultSha = expectedLocalSha, intent = 'user' }: PushLeaseRequest,
): Promise<PushLeaseAnswer> {
  const ref = `refs/heads/${name}`
  // ls-remote prints the commit id, a tab and the ref, so the first word is the id.
  const firstWord = (args: string[], options?: RunGitOptions) =>
    runGit(lib, repo.path, args, options).then(({ stdout }) => stdout.split(/\s/, 1)[0]!)
  const [branch, localSha] = await Promise.all([
    repo.branches.getBranch(name, { force: true }),
    repo.refs.validateReference(ref, { force: true }),
  ])
  // A branch that has moved off `expectedLocalSha` gets the same answer as one without an
  // upstream.
  const { remote, remoteBranch, local, missing } = branch?.upstream ?? {}
  if (
    !branch ||
    branch.remote ||
    branch.detached ||
    localSha !== expectedLocalSha ||
    !remote ||
    !remoteBranch ||
    local ||
    missing
  )
    return { outcome: 'no-upstream', error: 'No existing published upstream branch.' }

  // The name becomes a bare argument of ls-remote, where a leading dash would read as an option.
  refuseOptionLike(remote)
  // Any failure, also the one that `--exit-code` makes of a missing branch, becomes an empty
  // string, which the check of the id then refuses.
  const remoteTip = await remoteAccess
    .withRemote(repo, remote, intent, ({ env, timeout, cancellation: signal }) =>
      firstWord(['ls-remote', '--exit-code', '--refs', remote, `refs/heads/${remoteBranch}`], { env, timeout, signal }),
    )
    .catch(() => '')
  if (!isFullSha(remoteTip))
    return { outcome: 'no-upstream', error: 'The published upstream branch is missing or cannot be verified.' }

  if (mode === 'rebase' && !(await repo.commits.isAncestorOf(remoteTip, resultSha))) {
    // A rebase leaves the old commits outside its result, so a tip that the branch itself once
    // stood at may still be replaced.
    const reflog = await repo.refs.getReflogEntries(ref)
    if (!reflog.some(({ sha }) => sha === remoteTip))
      return { outcome: 'push-rejected', error: 'The remote has commits outside this branch history.' }
  }
  return { outcome: 'ready', lease: { branch: name, remote, remoteBranch, expectedUpstreamSha: remoteTip } }
}
