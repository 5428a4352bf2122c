import { hash } from 'node:crypto'
import { LruCache } from '#common/collections/lru-cache.ts'
import type { FetchIntent } from '#common/git/network.ts'
import type { HeadRepository, PrLaunchInput, PrLaunchState, WorktreeEntry } from '#common/git/worktrees.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { isRecent } from '#common/schedules/recent.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import { statusFileCode } from '#backend/git/records/status.ts'
import { workInReplica } from '../checkout/replica.ts'
import { lookAtFiles } from '../checkout/swap-files.ts'
import { throwUnlessDone } from '../checkout/tree-moves.ts'
import { listHiddenEdits } from '../facade/hidden-edits.ts'
import { createGitExecPort, runGit } from '../facade/run-git.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { findUntrackedInTheWay } from '../facade/untracked-in-the-way.ts'
import { createWorkdirBackup, listUntrackedFiles } from '../facade/workdir-backup.ts'
import { commandFailed, GitCommandError } from '../errors/git-command-error.ts'
import { untrackedInTheWay } from '../errors/reason-mappings.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { reportRefusedFetch } from '../network/refused-fetch.ts'
import { awaitLaunchFetch } from '../network/launch-fetch.ts'
import { trackRemoteBranch } from '../network/tracked-branches.ts'
import { readWorkingTreeFingerprint } from '../watch/working-tree-fingerprint.ts'
import type { WorktreeLifecycle } from './lifecycle.ts'
import { findBranchHolder } from './listing.ts'
import { readTrackingRefReflog, resolveForkRemote, resolveLocalPrBranchName } from './pull-request-branch.ts'
import { wasDeleted } from '#backend/foundation/files/is-gone.ts'

const fetchValidMs = 30_000

class StateChangedSinceSnapshotError extends GitCommandError {
  override name = 'StateChangedSinceSnapshotError'

  constructor(expected: string, current: string) {
    super(
      'STATE_CHANGED_SINCE_SNAPSHOT',
      'The worktree changed since you chose to replace it. Look at it again, then choose anew.',
      { data: { expected, current } },
    )
  }
}

/** The local branch for a pull request, and what is still to be done to have it in a worktree. */
export interface PullRequestBranch {
  branch: string
  fetched: 'fast-forwarded' | 'already-up-to-date' | 'fallback-local'
  /** The worktree that has the branch checked out already. */
  worktree?: WorktreeEntry
  /** Where the pull request is now, while the `head` of the worktree has nothing that would be lost on the way there. */
  newHead?: string
  /** A branch is still to be created from this ref. */
  createFrom?: string
  /** `branch` holds other work, and was left alone: the new branch needs another name. */
  diverged?: true
}

function createPrFetchCache(now = Date.now) {
  const outcomes = new LruCache<string, { fetchedAt: number; fetchOk: boolean }>({ maxEntries: 500 })
  return {
    record: (repoId: string, remote: string, branch: string, fetchOk: boolean) =>
      outcomes.set([repoId, remote, branch].join('|'), { fetchedAt: now(), fetchOk }),
    read(repoId: string, remote: string, branch: string) {
      const outcome = outcomes.get([repoId, remote, branch].join('|'))
      return outcome && isRecent(outcome.fetchedAt, fetchValidMs, now()) ? outcome : undefined
    },
  }
}

async function worktreeStatusSummary(worktree: RepositoryHandle): Promise<string[]> {
  const status = await worktree.status.getStatus({ branch: false, force: true })
  if (!status) throw commandFailed(`git status failed in ${worktree.path}`)
  return status.files
    .map((file) => `${statusFileCode(file)} ${file.path}${file.originalPath ? ` <- ${file.originalPath}` : ''}\n`)
    .sort()
}

async function readSnapshot(lib: GitLibrary, worktree: RepositoryHandle, headBranch: string) {
  const [lines, head, contents] = await Promise.all([
    worktreeStatusSummary(worktree),
    worktree.refs.validateReference('HEAD', { force: true }),
    readWorkingTreeFingerprint(lib.provider.git, worktree.path),
  ])
  return { lines, head, snapshotId: hash('sha256', [headBranch, head ?? '', lines.join(''), contents].join('\0')) }
}

/** What a launch from a pull request finds locally, and replacing that with the pull request's head. */
export function createPullRequestCheckout(
  parts: Pick<GitServiceParts, 'lib' | 'events' | 'logger' | 'remoteAccess'>,
  { worktreeDiscover }: WorktreeLifecycle,
) {
  const { lib, events, logger, remoteAccess } = parts
  const fetches = createPrFetchCache()

  /** Git goes on listing a locked worktree whose folder was deleted. */
  const findWorktreeOn = async (repo: RepositoryHandle, repoId: string, wanted: string, options?: { fresh: boolean }) =>
    (await worktreeDiscover(repo.path, repoId, options)).find(
      ({ branch, path }) => branch === wanted && !wasDeleted(path),
    )

  async function fetchBranch(
    repo: RepositoryHandle,
    repoId: string,
    remote: string,
    branch: string,
    intent: FetchIntent,
  ): Promise<void> {
    let fetchOk = false
    try {
      await remoteAccess.fetch(
        repo,
        { remote, refspecs: [`+refs/heads/${branch}:refs/remotes/${remote}/${branch}`], preserveFetchHead: true },
        intent,
      )
      fetchOk = true
    } finally {
      fetches.record(repoId, remote, branch, fetchOk)
    }
  }

  const readLaunchState = repositoryOperation(
    lib,
    async (repo, { repoId, headBranch, headRepo }: PrLaunchInput, fresh: boolean): Promise<PrLaunchState | null> => {
      refuseInvalidBranch(headBranch)
      const forkRemote = await resolveForkRemote(parts, repo, headRepo)
      const remote = forkRemote ?? 'origin'
      const localBranch = await resolveLocalPrBranchName(repo, headBranch, forkRemote, headRepo)
      const cached = fresh ? undefined : fetches.read(repoId, remote, headBranch)
      const fetchOk =
        cached?.fetchOk ??
        (await fetchBranch(repo, repoId, remote, headBranch, 'unattended').then(
          () => true,
          () => false,
        ))
      const entry = await findWorktreeOn(repo, repoId, localBranch)
      if (!entry) return null

      const worktree = lib.forRepo(entry.path)
      const [{ lines, head, snapshotId }, localTip, remoteTip, interrupted] = await Promise.all([
        readSnapshot(lib, worktree, headBranch),
        worktree.refs.validateReference(`refs/heads/${localBranch}`, { force: true }),
        worktree.refs.validateReference(`refs/remotes/${remote}/${headBranch}`, { force: true }),
        worktree.pausedOps.hasPausedOperation().catch((err: unknown) => {
          logger.warn('interrupted-operation check failed, treating worktree as interrupted', {
            worktreePath: entry.path,
            err,
          })
          return true
        }),
      ])
      const untrackedCount = lines.filter((line) => line.startsWith('??')).length
      return {
        worktreeId: entry.id,
        worktreePath: entry.path,
        clean: lines.length === 0,
        atRemoteHead: !interrupted && head !== undefined && head === localTip && head === remoteTip,
        modifiedCount: lines.length - untrackedCount,
        untrackedCount,
        snapshotId,
        fetchOk,
      }
    },
  )

  return {
    /** Null when no worktree has the pull request's branch checked out. */
    getPrLaunchState: (input: PrLaunchInput, options: { fetch?: 'cached' | 'fresh' } = {}) =>
      readLaunchState(input.repoPath, input, options.fetch === 'fresh'),

    /** Fetches a pull request's head, and moves its local branch there where that loses no commit of the person's. */
    preparePullRequestBranch: repositoryOperation(
      lib,
      async (
        repo,
        repoId: string,
        headBranch: string,
        headRepo: HeadRepository | null | undefined,
        intent: FetchIntent,
      ): Promise<PullRequestBranch> => {
        refuseInvalidBranch(headBranch)
        const remote = headRepo ? await resolveForkRemote(parts, repo, headRepo, { addIfMissing: true }) : 'origin'
        if (!remote) throw commandFailed(`The fork of ${headRepo?.owner} has no address to fetch from.`)
        const branch = await resolveLocalPrBranchName(repo, headBranch, remote, headRepo)
        const [localRef, remoteRef] = [`refs/heads/${branch}`, `refs/remotes/${remote}/${headBranch}`]
        const tipOf = (ref: string) => repo.refs.validateReference(ref, { force: true })
        const [local, before] = await Promise.all([tipOf(localRef), tipOf(remoteRef)])
        await trackRemoteBranch(lib, repo, remote, headBranch)
        const fetching = fetchBranch(repo, repoId, remote, headBranch, intent)
        // A local branch of that name alone may be other work.
        const isFetched = await awaitLaunchFetch(fetching, remote, before !== undefined).then(
          () => true,
          (err: unknown) => {
            if (!local && !before) throw err
            reportRefusedFetch(events, repoId, headBranch, err)
            return false
          },
        )
        const head = await tipOf(remoteRef)
        const fetched = isFetched ? 'fast-forwarded' : 'fallback-local'
        if (!local) return { branch, fetched, createFrom: remoteRef }

        const worktree = await findWorktreeOn(repo, repoId, branch, { fresh: true })
        const hasHead = head && (await repo.commits.isAncestorOf(head, local))
        if (!head || hasHead)
          return { branch, worktree, fetched: isFetched && hasHead ? 'already-up-to-date' : 'fallback-local' }

        // After a forced push the branch has only what an earlier fetch brought.
        const earlier = await readTrackingRefReflog(repo, logger, remoteRef, before)
        const wasFetched = earlier.fetched.has(local) || earlier.clonedCandidate === local
        const mayFollow = wasFetched || (await repo.commits.isAncestorOf(local, head))
        const newHead = mayFollow && worktree?.head === local ? head : undefined
        if (worktree) return { branch, worktree, newHead, fetched: 'fallback-local' }
        if (!mayFollow) return { branch, fetched, createFrom: remoteRef, diverged: true }
        // A rebase fails at its end when its branch has moved. Until then, its worktree is on no branch.
        const isBeingRebased = (await findBranchHolder(lib, repo, branch))?.type === 'detached'
        if (!isBeingRebased)
          await runGit(lib, repo.path, ['update-ref', '-m', 'follow the pull request', localRef, head, local])
        return { branch, fetched }
      },
    ),

    /**
     * Takes the worktree's own commits and changes away, but only while it is as the person saw it. The stash keeps the
     * changes, and a branch the commits.
     */
    hardResetToRemote: repositoryOperation(
      lib,
      async (
        repo,
        worktreePath: string,
        repoId: string,
        headBranch: string,
        snapshotId: string,
        headRepo?: HeadRepository | null,
      ) => {
        refuseInvalidBranch(headBranch)
        const worktree = await lib.open(worktreePath)
        const assertUnchanged = async () => {
          const current = (await readSnapshot(lib, worktree, headBranch)).snapshotId
          if (current !== snapshotId) throw new StateChangedSinceSnapshotError(snapshotId, current)
        }
        await assertUnchanged()
        const remote = headRepo ? await resolveForkRemote(parts, repo, headRepo, { addIfMissing: true }) : 'origin'
        // The branch of that name on `origin` would be other code.
        if (!remote)
          throw commandFailed(
            `The fork of ${headRepo?.owner} has no address to fetch from, so the worktree was left as it is.`,
          )
        await fetchBranch(repo, repoId, remote, headBranch, 'user')

        // A fetch can take minutes, and an agent may have worked meanwhile.
        await assertUnchanged()
        const ref = `refs/remotes/${remote}/${headBranch}`
        await assertSparesUnseen(lib, worktree, ref)
        const message = `Changes before ${headBranch} of ${remote} replaced them`
        const untracked = await listUntrackedFiles(createGitExecPort(lib, worktree.path), { encoding: 'latin1' })
        const stashedFiles = lookAtFiles(worktree.path, untracked)
        let stashed = await stashAll(lib, worktree, message)
        const { fetched, clonedCandidate } = await readTrackingRefReflog(repo, logger, ref)
        // What came while many files were stashed is in no stash.
        await assertUnchanged()
        // First, by the ignore rules under which the person saw the untracked files: the new ones may no longer spare an `.env`.
        const removal = await lib.checkouts.change(worktree.path, {
          reason: 'clean',
          prepare: async () => stashedFiles,
        })
        if (removal.is === 'refused') await assertUnchanged()
        throwUnlessDone(removal)
        await workInReplica(lib, worktree, undefined, async (there) => {
          // An agent may have gone on until the replica was made. What it does from now on begins this anew.
          stashed = await stashAll(lib, worktree, message, stashed)
          await keepOwnCommits(lib, worktree, [...fetched, ...(clonedCandidate ? [clonedCandidate] : [])])
          await there.operations.reset(ref, { mode: 'hard' })
        })
        events.emit('worktrees-changed', { repoPath: repo.path, worktrees: await worktreeDiscover(repo.path, repoId) })
      },
    ),
  }
}

/** Git would overwrite ignored files, and edits to files that it was told to take for unchanged: the person saw neither. */
async function assertSparesUnseen(lib: GitLibrary, worktree: RepositoryHandle, ref: string): Promise<void> {
  const port = createGitExecPort(lib, worktree.path)
  const toCome = ['diff', '--cached', '--name-only', '--no-renames', '--diff-filter=D', '-z', ref, '--']
  const [hidden, added, seen] = await Promise.all([
    listHiddenEdits(lib, worktree),
    port.exec(toCome),
    listUntrackedFiles(port),
  ])
  const path = hidden[0] ?? (await findUntrackedInTheWay((args) => port.exec(args), splitNul(added), new Set(seen)))
  if (path !== undefined) throw new GitCommandError('LOCAL_CHANGES', untrackedInTheWay(path))
}

/** Gives a branch to commits that are on no other, and were not fetched either. */
async function keepOwnCommits(lib: GitLibrary, { path }: RepositoryHandle, fetched: readonly string[]): Promise<void> {
  const run = async (...args: string[]) => (await runGit(lib, path, args)).stdout.trim()
  const [head = '', name = ''] = (await run('rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD')).split('\n')
  const others = [`--exclude=${name}`, '--glob=refs/heads', '--tags', '--remotes', ...fetched]
  if (await run('rev-list', '-n1', '--ignore-missing', head, '--not', ...others, '--'))
    await run('update-ref', `refs/heads/replaced-${head.slice(0, 10)}`, head)
}

/** Answers the stash that has all changes: the earlier one, when nothing was written since. */
async function stashAll(
  lib: GitLibrary,
  { path }: RepositoryHandle,
  message: string,
  earlier?: string,
): Promise<string | undefined> {
  const port = createGitExecPort(lib, path, ['-c', 'core.safecrlf=false'])
  const changes = await createWorkdirBackup(port, { withConflicts: true })
  if (!changes) return earlier
  const compare = ['diff-tree', '-r', '--name-only', '--no-renames', '--diff-filter=d']
  if (earlier && !(await port.exec([...compare, earlier, changes]))) return earlier
  await runGit(lib, path, ['stash', 'store', '--message', message, changes])
  return changes
}

/** The name comes from a stranger's pull request, and goes into a refspec. */
function refuseInvalidBranch(branch: string): void {
  if (!isValidRefName(branch)) throw invalidRequest('The branch of the pull request has no valid name.')
}
