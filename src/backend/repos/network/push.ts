import type { PublishTarget, PushOptions } from '#common/git/network.ts'
import { isFullSha } from '#common/git/revisions.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { parseConfigValues } from '#backend/git/config/config-output.ts'
import { PushError } from '#backend/git/errors/network-errors.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import type { PushTarget } from '#backend/git/providers/operations/types.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { commandFailed, PushForceRequiredError, PushNoUpstreamError } from '../errors/git-command-error.ts'
import { runGit } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { RemoteAccess } from './remote-access.ts'
import { trackRemoteBranch } from './tracked-branches.ts'

/** From the listing that all worktrees share: every one of them is asked when a branch moves. */
async function readPushRemote({ branches }: RepositoryHandle, branch: string): Promise<string | undefined> {
  const settings = parseConfigValues(await branches.getAheadOfBaseConfigListing())
  return settings.get(`branch.${branch}.pushremote`) ?? settings.get('remote.pushdefault')
}

/** Where a branch without an upstream would go. Undefined where several remotes leave that open. */
export async function findPublishTarget(
  repo: RepositoryHandle,
  branch: _GitBranch | undefined,
): Promise<PublishTarget | undefined> {
  if (!branch || branch.detached || branch.remote) return undefined
  const remotes = await repo.remotes.getRemotes()
  const wishes = [
    await readPushRemote(repo, branch.name),
    remotes.find((remote) => remote.default)?.name,
    'origin',
    branch.upstream?.remote,
  ]
  const remote =
    wishes.find((wish) => remotes.some(({ name }) => name === wish)) ??
    (remotes.length === 1 ? remotes[0]!.name : undefined)
  return remote === undefined ? undefined : { remote, branch: branch.name }
}

/** Where a plain push of the branch goes; undefined while it is not published. */
export async function findPushDestination(
  repo: RepositoryHandle,
  { name, upstream }: _GitBranch,
): Promise<PublishTarget | undefined> {
  const { remote, remoteBranch, missing } = upstream ?? {}
  if (!remote || !remoteBranch || missing) return undefined
  const pushRemote = await readPushRemote(repo, name)
  if (pushRemote && pushRemote !== remote) return { remote: pushRemote, branch: name }
  if (remoteBranch === name) return { remote, branch: remoteBranch }

  // A branch that was started from `origin/main` tracks it, and must not be pushed onto it, also with `push.default=upstream`.
  const [namesake, target, defaultBranch] = await Promise.all([
    repo.branches.getBranch(remoteBranch),
    repo.branches.getStoredMergeTargetBranchName(name),
    // The pull request of a fork may come from its default branch.
    name === `${remote}-${remoteBranch}` ? undefined : repo.branches.getDefaultBranchName(remote, { local: true }),
  ])
  const tracksItsBase =
    [namesake?.upstream?.name, target, defaultBranch].includes(upstream?.name) ||
    (await wasStartedFrom(repo, name, remote, remoteBranch))
  return tracksItsBase ? undefined : { remote, branch: remoteBranch }
}

/** Not merely an upstream: a branch that tracks its base must never be pushed onto it. */
export async function isPushedToUpstream(repo: RepositoryHandle, name: string): Promise<boolean> {
  const branch = await repo.branches.getBranch(name, { force: true })
  const destination = branch && (await findPushDestination(repo, branch))
  return destination !== undefined && destination.remote === branch?.upstream?.remote
}

/** The names that a branch has had, as far as git's log knows them, and the start point with which it was created. */
async function readBeginnings(repo: RepositoryHandle, name: string) {
  const messages = (await repo.refs.getReflogEntries(headsPrefix + name)).map(({ message }) => message)
  const startPoint = /^branch: Created from (?:(?:refs\/)?remotes\/)?(.*)$/.exec(messages.at(-1) ?? '')?.[1]
  const formerNames = messages.flatMap((message) => /^Branch: renamed refs\/heads\/(\S+) to /.exec(message)?.[1] ?? [])
  return { names: [name, ...formerNames], startPoint }
}

/**
 * The remote had the branch first, such as one that a team shares, or one of another name that the branch only follows.
 * Undefined where git doesn't know: it forgets the start of a branch after some months, and a clone or a bare repository never
 * notes it. One that was made again begins at a commit.
 */
export async function wasTakenFromRemote(repo: RepositoryHandle, name: string, upstream: string) {
  const { names, startPoint } = await readBeginnings(repo, name)
  if (!names.some((each) => upstream.endsWith(`/${each}`))) return true
  return startPoint === undefined || isFullSha(startPoint) ? undefined : startPoint === upstream
}

/** Unlike a copy of the remote branch that got another name: by a rename, or as that of a pull request's fork. */
async function wasStartedFrom(repo: RepositoryHandle, name: string, remote: string, remoteBranch: string) {
  const { names, startPoint } = await readBeginnings(repo, name)
  if (names.some((each) => each === remoteBranch || each === `${remote}-${remoteBranch}`)) return false
  if (startPoint !== undefined) return startPoint === `${remote}/${remoteBranch}`
  // A bare repository notes no start, and lets the branch of a new worktree track what that was started from.
  return (await repo.worktrees.getWorktrees()).some(({ type }) => type === 'bare')
}

export async function isHeldByAny(lib: GitLibrary, repo: RepositoryHandle, commit: string, tips: readonly string[]) {
  const stdin = `${[commit, ...tips.map((tip) => `^${tip}`)].join('\n')}\n`
  return (await runGit(lib, repo.path, ['rev-list', '-n1', '--stdin'], { stdin })).stdout === ''
}

export function createPush({ lib, remoteAccess }: { lib: GitLibrary; remoteAccess: RemoteAccess }) {
  async function divergence(
    repo: RepositoryHandle,
    branch: string,
    remoteTip: string,
    localTip = `refs/heads/${branch}`,
  ) {
    const { left: behind, right: ahead } = await repo.commits.getLeftRightCommitCount(`${remoteTip}...${localTip}`)
    return ahead > 0 && behind > 0 ? new PushForceRequiredError({ branch, ahead, behind }) : undefined
  }

  /** An automatic fetch moves the tracking ref unseen, so a lease on that ref alone would protect nobody's commits. */
  async function wasEverInBranch(repo: RepositoryHandle, { refName }: _GitBranch, sha: string): Promise<boolean> {
    const entries = await repo.refs.getReflogEntries(refName)
    return isHeldByAny(lib, repo, sha, [refName, ...entries.map((entry) => entry.sha)])
  }

  async function planLeased(
    repo: RepositoryHandle,
    lease: NonNullable<PushOptions['lease']>,
    force: boolean | undefined,
  ): Promise<PushTarget> {
    const { branch, remote, remoteBranch, expectedUpstreamSha } = lease
    const sha = lease.localSha ?? (await repo.refs.validateReference(`refs/heads/${branch}`, { force: true }))
    if (!sha || !isFullSha(expectedUpstreamSha))
      throw invalidRequest('A lease needs a branch that exists and a full commit id.')
    if (!(await repo.remotes.getRemote(remote))) throw commandFailed(`Unknown remote: "${remote}"`)
    // Git's own lease always forces.
    if (!force && !(await repo.commits.isAncestorOf(expectedUpstreamSha, sha)))
      throw (
        (await divergence(repo, branch, expectedUpstreamSha, sha)) ??
        new PushError({ reason: 'tipBehind', branch, remote })
      )
    return { branch, remote, remoteBranch, sha, expectedRemoteSha: expectedUpstreamSha }
  }

  async function plan(repo: RepositoryHandle, { branch: name, force, publish }: PushOptions): Promise<PushTarget> {
    const branch = await repo.branches.getBranch(name, { force: true })
    if (name && (!branch || branch.remote)) throw commandFailed(`Ref not found: ${name}`)
    if (!branch?.sha || branch.detached || branch.rebasing)
      throw commandFailed('There is no branch to push: HEAD is detached or has no commits')

    if (typeof publish === 'object') {
      const { remote, branch: remoteBranch } = publish
      if (!(await repo.remotes.getRemote(remote))) throw commandFailed(`Unknown remote: "${remote}"`)
      if (!isValidRefName(remoteBranch)) throw commandFailed(`Not a branch name that git accepts: "${remoteBranch}"`)
      // The empty lease: a branch of that name may be somebody else's.
      return { branch: branch.name, remote, remoteBranch, setUpstream: true, expectedRemoteSha: '' }
    }

    const destination = await findPushDestination(repo, branch)
    if (!destination) {
      if (!publish) throw new PushNoUpstreamError(name ?? '')
      const target = await findPublishTarget(repo, branch)
      if (!target) throw new PushError({ reason: 'other', branch: branch.name })
      return { branch: branch.name, remote: target.remote, remoteBranch: target.branch, setUpstream: true }
    }

    const target = { branch: branch.name, remote: destination.remote, remoteBranch: destination.branch }
    const known = force && (await repo.refs.validateReference(trackingRefOf(target), { force: true }))
    if (!known) return target
    if (!(await wasEverInBranch(repo, branch, known)))
      throw new PushError({ ...target, reason: 'rejectedWithLeaseIfIncludes' })
    return { ...target, expectedRemoteSha: known }
  }

  return async (repo: RepositoryHandle, options: PushOptions = {}): Promise<void> => {
    const target = options.lease ? await planLeased(repo, options.lease, options.force) : await plan(repo, options)
    if (target.setUpstream) await trackRemoteBranch(lib, repo, target.remote, target.remoteBranch)
    await remoteAccess.withRemote(repo, target.remote, 'user', async (run) => {
      try {
        await repo.operations.push(target, run)
      } catch (err) {
        const isBehind = PushError.is(err, 'tipBehind')
        // The remote has a branch of that name, which may be somebody else's.
        if (target.setUpstream && (isBehind || PushError.is(err, 'remoteAhead')))
          throw new PushError({ ...target, reason: 'rejectedWithLease' }, err)
        throw (isBehind && (await divergence(repo, target.branch, trackingRefOf(target)))) || err
      }
    })
  }
}

const trackingRefOf = ({ remote, remoteBranch }: PushTarget): string => `refs/remotes/${remote}/${remoteBranch}`
