import { isFullSha } from '#common/git/revisions.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { refChangeKind, type CacheResetKind, type RepositoryChange } from '#backend/git/cache/changes.ts'
import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { FetchError, PullError, PushError } from '#backend/git/errors/network-errors.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { readHeadState } from '#backend/git/process/head-state.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'
import { worktreeMovedKinds } from './announcements.ts'
import { leftAutostashConflicts } from './history.ts'
import {
  fetchesOnlyCopies,
  getMovedRefsSince,
  readMirrorRefspecs,
  refspecDestination,
  restoreEmptiedRemote,
  takeFetchSnapshot,
  type FetchSnapshot,
  type MovedRefs,
} from './ref-snapshots.ts'
import { createRemoteHeadFollower } from './remote-heads.ts'
import { throwIfSigningError } from './signing-failure.ts'
import type { FetchOptions, OperationsGitSubProvider, PullOptions, WriteRunOptions } from './types.ts'

type NetworkOperations = Pick<OperationsGitSubProvider, 'fetch' | 'pull' | 'push'>

const fetchKinds: readonly RepositoryChange[] = ['heads', 'remotes', 'tags']
/**
 * Below this verbosity git does not name conflicts. A pull that prunes tags takes those that were never pushed, and brings
 * nothing from a local branch, which it calls a success.
 */
const pullConfigs = ['-c', 'merge.verbosity=2', '-c', 'fetch.pruneTags=false']

/** Git has fetched the repository's own branches by then. */
const failedInSubmodules = /^Errors during submodule fetch:/m

/**
 * A commit that a colleague forgot to push in a submodule, or one that this person may not read, would keep the whole
 * repository from being fetched or pulled.
 */
const sparingSubmodules = <Result>(run: (configs: string[]) => Promise<Result>): Promise<Result> =>
  run([]).catch((err: unknown) => {
    if (!(err instanceof GitError) || !failedInSubmodules.test(err.stderr ?? '')) throw err
    return run(['-c', 'fetch.recurseSubmodules=false'])
  })

/** What a fetch may have changed, for when the refs cannot be compared. */
const getFetchChanges = (refspecs: readonly string[] = []): RepositoryChange[] => [
  'remotes',
  ...refspecs.flatMap((refspec) => refChangeKind(`${refspecDestination(refspec)}/`) ?? []),
]

export function createNetworkOperations(context: SubProviderContext): NetworkOperations {
  const { git, cache, indexRefresher, hooks, provider } = context
  const followRemoteHeads = createRemoteHeadFollower(context)

  async function fetchCore(repoPath: string, options: FetchOptions, run: WriteRunOptions | undefined): Promise<void> {
    const { branch, remote, all, prune, refspecs = [], preserveFetchHead } = options
    refuseOptionLike(remote, ...refspecs)
    if (refspecs.length > 0 && !remote) throw invalidRequest('A fetch of refspecs needs the remote to fetch them from.')
    git.assertPathTrusted(repoPath)
    const mirrors = await readMirrorRefspecs(context, repoPath)
    if (mirrors.size > 0 && !remote) {
      const remotes = await provider.remotes.getRemotes(repoPath)
      const fetches = remotes.map(({ name }) => fetchCore(repoPath, { ...options, remote: name }, run))
      const failed = (await Promise.allSettled(fetches)).find((fetched) => fetched.status === 'rejected')
      if (failed) throw failed.reason
      return
    }
    const mirrored = mirrors.get(remote)
    // Whatever the person's settings say of pruning: this may be a fetch that nobody asked for. A tag that was never pushed
    // would go, or what tells that a branch was pushed once.
    const prunes = prune && (await fetchesOnlyCopies(context, repoPath))
    const args = ['fetch', '--no-prune-tags', prunes ? '--prune' : '--no-prune']
    if (preserveFetchHead && (await git.supports('git:fetch:no-write-fetch-head'))) args.push('--no-write-fetch-head')
    const isWhole = refspecs.length === 0
    const asked = isWhole ? (mirrored ?? []) : refspecs
    if (mirrored) {
      // Git copies what has no destination of its own to where the configured refspecs say, and forces that.
      const targets = asked.some((refspec) => refspec.includes(':')) ? [''] : mirrored
      // Without the check for forced updates, git takes every update for one that moves a branch forward.
      args.push(...targets.map((target) => `--refmap=${target}`), '--show-forced-updates')
    }
    args.push(...(remote ? [remote, ...asked] : all ? ['--all'] : []))

    const snapshot = await takeFetchSnapshot(context, repoPath, { remote, refspecs })
    try {
      const { stderr } = await sparingSubmodules((configs) => git.run({ configs, ...run, cwd: repoPath }, ...args))
      const unreached = /^ - \[deleted\]/m.test(stderr) && (await restoreEmptiedRemote(context, repoPath, snapshot))
      if (unreached)
        throw new FetchError({ reason: 'remoteConnectionFailed', remote: unreached, gitCommand: { repoPath, args } })
    } catch (err) {
      if (!(err instanceof GitError)) throw err
      const reason = findFailureReason('fetch', err) ?? 'other'
      // Branches with commits of their own stay where they are.
      if (mirrored && isWhole && reason === 'noFastForward') return
      throw new FetchError({ reason, branch: branch?.name, remote, gitCommand: { repoPath, args } }, err)
    } finally {
      await announceFetch(repoPath, snapshot, getFetchChanges(refspecs))
    }
  }

  async function announceFetch(repoPath: string, snapshot: FetchSnapshot, fallback: RepositoryChange[]): Promise<void> {
    const moved = await getMovedRefsSince(context, repoPath, snapshot)
    const found = [...(moved?.kinds ?? []), ...(moved?.refs ? [] : fallback)]
    const kinds = fetchKinds.filter((kind) => found.includes(kind))
    if (kinds.length === 0) return
    hooks.cache.onReset(repoPath, 'branches', 'tags')
    hooks.repository.onChanged(repoPath, kinds, moved?.refs)
  }

  async function fetchBranch(
    repoPath: string,
    branch: _GitBranch,
    { pull, pullSignal, preserveFetchHead }: FetchOptions,
    run: WriteRunOptions | undefined,
  ) {
    const remote = branch.remoteName
    if (!remote) return
    const upstream = branch.remote
      ? undefined
      : (branch.upstream?.remoteBranch ?? branch.upstream?.name.slice(remote.length + 1))
    const source = `refs/heads/${upstream ?? branch.nameWithoutRemote}`
    const fetchFrom = (from: string, refspec: string) =>
      fetchCore(repoPath, { branch, remote: from, refspecs: [refspec], preserveFetchHead }, run)
    await fetchFrom(remote, source)
    if (!pull || !upstream || pullSignal?.aborted) return

    // Only now: somebody may have switched while it was downloaded. A branch that moves under its worktree, as it also would
    // with `-u`, is undone by the next commit there.
    const holder = await provider.worktrees.getWorktree(repoPath, ({ branchName }) => branchName === branch.name, {
      force: true,
    })
    if (!holder) {
      const fetched = await provider.refs.validateReference(repoPath, `${branch.name}@{upstream}`, { force: true })
      return fetchFrom(fetched ? '.' : remote, `${fetched ?? source}:${branch.refName}`)
    }
    await pull(holder.path, `${branch.name}@{upstream}`)
  }

  /** Left to itself, a pull in a clone that mirrors its remote also overwrites branches that are checked out. */
  async function namePulledBranch(repoPath: string): Promise<string[]> {
    if ((await readMirrorRefspecs(context, repoPath)).size === 0) return []
    const upstream = (await provider.branches.getBranch(repoPath, undefined, { force: true }))?.upstream
    if (!upstream) throw new PullError({ reason: 'noUpstream' })
    return ['--refmap=', upstream.remote ?? '.', headsPrefix + (upstream.remoteBranch ?? upstream.name)]
  }

  async function pullCore(
    repoPath: string,
    { tags, rebase, fastForward, from }: PullOptions,
    run: WriteRunOptions | undefined,
  ) {
    const args = [
      'pull',
      ...(tags ? ['--tags'] : []),
      ...(rebase ? ['-r'] : []),
      ...(fastForward === 'only' ? ['--ff-only'] : []),
      ...(from ? ['.', from] : await namePulledBranch(repoPath)),
    ]
    const gitCommand = { repoPath, args }
    try {
      const { files } = await provider.status.readStatus(repoPath, { untracked: 'no', branch: false })
      // Where settings ask for it, git would check out the recorded commits of submodules, and leave new ones on no branch.
      const hasOwnWork = files.some(({ submodule }) => submodule)
      const remotes = await provider.remotes.getRemotes(repoPath)
      const configs = [
        ...pullConfigs,
        // What is set for a remote comes before what is set for all.
        ...remotes.flatMap(({ name }) => ['-c', `remote.${name}.pruneTags=false`]),
        ...(hasOwnWork ? ['-c', 'submodule.recurse=false'] : []),
      ]
      const result = await indexRefresher.refreshAfter(repoPath, () =>
        sparingSubmodules((more) => git.run({ configs: [...configs, ...more], ...run, cwd: repoPath }, ...args)),
      )
      if (leftAutostashConflicts(result)) throw new PullError({ reason: 'conflict', gitCommand })
    } catch (err) {
      if (!(err instanceof GitError)) throw err
      await throwIfSigningError(context, gitCommand, err)
      throw new PullError({ reason: findFailureReason('pull', err) ?? 'other', gitCommand }, err)
    }
  }

  function announcePull(
    repoPath: string,
    moved: MovedRefs | undefined,
    { detached, rewrote }: { detached: boolean; rewrote: boolean },
  ) {
    const resets: CacheResetKind[] = ['branches', 'status', 'tags']
    hooks.cache.onReset(repoPath, ...resets, ...(detached ? (['worktrees'] as const) : []))
    const found = [...(moved?.kinds ?? []), ...(moved?.refs ? [] : ['heads', 'remotes'])]
    const kinds = [
      ...fetchKinds.filter((kind) => found.includes(kind)),
      ...(detached || rewrote ? worktreeMovedKinds : []),
    ]
    hooks.repository.onChanged(repoPath, ['head', 'index', ...kinds], moved?.refs?.length ? moved.refs : undefined)
  }

  return {
    async fetch(repoPath, options = {}, run) {
      const { branch, remote, all, refspecs } = options
      if (branch) return fetchBranch(repoPath, branch, options, run)
      await fetchCore(repoPath, options, run)
      if (!refspecs?.length) void followRemoteHeads(repoPath, remote ? { remote } : all ? 'all' : 'default')
    },

    async pull(repoPath, options = {}, run) {
      git.assertPathTrusted(repoPath)
      // All branches: a pull that rebases may move others along.
      const snapshot = await takeFetchSnapshot(context, repoPath, { extra: ['refs/heads'] })
      try {
        await pullCore(repoPath, options, run)
      } finally {
        const [moved, head] = await Promise.all([
          getMovedRefsSince(context, repoPath, snapshot),
          readHeadState(repoPath, cache),
        ])
        // A rebase that stopped leaves the head detached.
        announcePull(repoPath, moved, { detached: typeof head !== 'object', rewrote: options.rebase === true })
      }
    },

    async push(repoPath, { remote, branch, remoteBranch, sha, expectedRemoteSha, setUpstream }, run) {
      refuseOptionLike(remote)
      // Anything else could carry a `+`, a second colon or nothing at all, which forces or deletes.
      if (!isValidRefName(branch) || !isValidRefName(remoteBranch) || (sha !== undefined && !isFullSha(sha)))
        throw invalidRequest('A push needs valid branch names and a full commit id.')
      const target = `refs/heads/${remoteBranch}`
      const args = ['push', ...(setUpstream ? ['--set-upstream'] : [])]
      if (expectedRemoteSha !== undefined) args.push(`--force-with-lease=${target}:${expectedRemoteSha}`)
      args.push(remote, `${sha ?? `refs/heads/${branch}`}:${target}`)
      try {
        await git.run({ notify: setUpstream ? ['remotes', 'config'] : ['remotes'], ...run, cwd: repoPath }, ...args)
      } catch (err) {
        if (!(err instanceof GitError)) throw err
        throw new PushError(
          { reason: findFailureReason('push', err) ?? 'other', branch, remote, gitCommand: { repoPath, args } },
          err,
        )
      }
    },
  }
}
