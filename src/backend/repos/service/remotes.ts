import type { FetchIntent, ProposedTarget, RepoFetchOutcome } from '#common/git/network.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { failureOutput } from '#backend/git/errors/failure-output.ts'
import { FetchError, PullError } from '#backend/git/errors/network-errors.ts'
import { MergeError } from '#backend/git/errors/commit-errors.ts'
import type { WriteRunOptions } from '#backend/git/providers/operations/types.ts'
import { remotesPrefix } from '#backend/git/records/ref-names.ts'
import { fastForward, moveHead } from '../checkout/head-moves.ts'
import { getDefaultBranch, type DefaultBranchOptions } from '../facade/default-branch.ts'
import { assertMergeSparesChanges, assertStashable } from '../facade/local-changes.ts'
import { prepareRebase } from '../facade/prepare-rebase.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { leavingFilesWhole } from '../facade/refused-operation.ts'
import { assertSparesUntracked } from '../facade/untracked-in-the-way.ts'
import { prepareSyncPushLease, type PushLeaseRequest } from '../network/push-lease.ts'
import { createPush, findPublishTarget } from '../network/push.ts'
import type { GitCaller } from '../signing/signing-guard.ts'
import { readTrackingRefReflog } from '../worktrees/pull-request-branch.ts'
import type { GitServiceParts } from './parts.ts'

/** `not-fast-forwarded`: the branch has commits of its own, or local changes in its worktree are in the way. */
export type FetchBaseOutcome = { kind: 'fast-forwarded' | 'already-up-to-date' | 'no-upstream' | 'not-fast-forwarded' }

/** Git fetches every remote of several, whichever fails, and names those. */
const parseFailedRemotes = (stderr: string): string[] =>
  [...stderr.matchAll(/^(?:error: )?could not fetch '?([^\s']+)/gim)].map(([, name]) => name!)

/** Fetching, pulling and pushing. */
export function createRemoteOperations({
  lib,
  db,
  logger,
  remoteAccess,
  signing,
  credentials,
}: Pick<GitServiceParts, 'lib' | 'db' | 'logger' | 'remoteAccess' | 'signing' | 'credentials'>) {
  // Pruned, or an upstream that was deleted would never show as gone.
  const fetch = repositoryOperation(lib, (repo, intent: FetchIntent = 'user') =>
    remoteAccess.fetch(repo, { all: true, prune: true, preserveFetchHead: intent === 'unattended' }, intent),
  )

  return {
    fetch,
    /** What a person has begun: fetches, pushes, and clones by their address. */
    stopRemoteWork: (place: string): void => remoteAccess.stop(place),

    fetchRepoRemotes(repoIds: readonly string[], intent: FetchIntent): Promise<RepoFetchOutcome[]> {
      const paths = new Map(db.getRepos().map(({ id, path }) => [id, path]))
      const fetchOne = async (repoId: string) => {
        const path = paths.get(repoId)
        if (path === undefined) return { repoId, ok: false, reason: `Repo not found: ${repoId}` }
        return fetch(path, intent).then(
          () => ({ repoId, ok: true }),
          (err: unknown) => {
            const failedRemotes = parseFailedRemotes(failureOutput(err).stderr)
            return { repoId, ok: false, reason: errorMessage(err), ...(failedRemotes.length > 0 && { failedRemotes }) }
          },
        )
      }
      return Promise.all([...new Set(repoIds)].map(fetchOne))
    },

    fetchRemote: repositoryOperation(lib, (repo, remote: string, intent: FetchIntent, refspec?: string) =>
      remoteAccess.fetch(repo, { remote, refspecs: refspec ? [refspec] : [], preserveFetchHead: true }, intent),
    ),

    /** Fetches a local branch's upstream, and fast-forwards the branch to it where that loses nothing, until the signal. */
    fetchBaseRef: repositoryOperation(
      lib,
      async (
        repo,
        _repoId: string,
        name: string,
        intent: FetchIntent,
        pullSignal?: AbortSignal,
      ): Promise<FetchBaseOutcome> => {
        const branch = await repo.branches.getBranch(name, { force: true })
        const remote = branch?.upstream?.remote
        if (!branch || !remote) return { kind: 'no-upstream' }
        const refusal = await remoteAccess.withRemote(repo, remote, intent, (run) =>
          repo.operations
            .fetch({ branch, pull: true, pullSignal, preserveFetchHead: true }, run)
            .catch((err: unknown) => {
              if (FetchError.is(err, 'noRemoteReference')) return 'no-upstream' as const
              if (MergeError.is(err) || FetchError.is(err, 'noFastForward')) return 'not-fast-forwarded' as const
              throw err
            }),
        )
        if (refusal === 'no-upstream') return { kind: refusal }
        const after = await repo.branches.getBranch(name, { force: true })
        if (after?.upstream?.state.behind) return { kind: 'not-fast-forwarded' }
        return { kind: after?.sha === branch.sha ? 'already-up-to-date' : 'fast-forwarded' }
      },
    ),

    pull: repositoryOperation(lib, async (repo, caller: GitCaller): Promise<void> => {
      const branch = await repo.branches.getBranch(undefined, { force: true })
      const upstream = branch?.upstream
      const ref = 'HEAD@{upstream}'
      const tipOf = (name: string) => repo.refs.validateReference(name, { force: true })
      const before = upstream && (await tipOf(ref))
      // Git looks at what it has fetched only after it has begun to write files.
      if (upstream?.remote) await remoteAccess.fetch(repo, { remote: upstream.remote }, 'user')
      let how: 'merge' | 'rebase' = 'merge'
      // For a branch that follows nothing, git says so.
      let integrate = (run: WriteRunOptions) => repo.operations.pull({}, run)
      if (upstream && (await tipOf(ref))) {
        // All has come, so that nothing is left to be stopped once files are written.
        const from = upstream.remote && remotesPrefix + upstream.name
        integrate = (run) => repo.operations.pull({ from }, { ...run, cancellation: undefined })
        if (await repo.commits.isAncestorOf(ref, 'HEAD')) return
        if (upstream.remote && !(await repo.commits.isAncestorOf('HEAD', ref))) {
          const trackingRef = `refs/remotes/${upstream.remote}/${upstream.remoteBranch}`
          const { fetched, clonedCandidate } = await readTrackingRefReflog(repo, logger, trackingRef, before)
          const head = await tipOf('HEAD')
          // After a colleague's forced push the branch has only what an earlier fetch brought: nothing is to be merged.
          if (head && (fetched.has(head) || clonedCandidate === head)) {
            await assertSparesUntracked(lib, repo, ref, 'checkout')
            const to = await tipOf(ref)
            if (to && (await moveHead(lib, repo, { to, reason: 'pull: follow the upstream' }))) return
            return repo.operations.reset(ref, { mode: 'keep' })
          }
        }
        const tip = await tipOf(ref)
        if (tip && (await fastForward(lib, repo, tip, 'pull'))) return
        const readMode = (key: string) => repo.config.getConfig(key)
        const mode = (await readMode(`branch.${branch.name}.rebase`)) ?? (await readMode('pull.rebase')) ?? 'false'
        if (/^(?:false|no|off|0)$/i.test(mode)) {
          await assertMergeSparesChanges(lib, repo, ref, upstream.name)
          await assertSparesUntracked(lib, repo, ref, how)
        } else {
          how = 'rebase'
          await assertStashable(lib, repo)
          const env = await credentials.gitCredentialEnvironment()
          const { fork, hasMergeChanges, begin } = await prepareRebase(lib, repo, ref, { env })
          if (fork || hasMergeChanges)
            integrate = async (run) => {
              // As a pull does, which stashes only where the person's settings say so.
              const options = { autoStash: false, keepMerges: mode.startsWith('m') }
              const { conflicted } = await begin(options, { ...run, cancellation: undefined })
              if (conflicted) throw new PullError({ reason: 'conflict' })
            }
        }
      }
      const pull = () =>
        remoteAccess.withRemote(repo, upstream?.remote ?? '.', 'user', (run) =>
          leavingFilesWhole(lib, repo, { ref, how }, () => integrate(run)),
        )
      // Without commits of its own the branch is fast-forwarded, and nothing is signed.
      await (upstream?.state.ahead ? signing.withSigningGuard(repo, 'pull', caller, pull) : pull())
    }),

    push: repositoryOperation(lib, createPush({ lib, remoteAccess })),

    prepareSyncPushLease: repositoryOperation(lib, (repo, request: PushLeaseRequest) =>
      prepareSyncPushLease(lib, remoteAccess, repo, request),
    ),

    getPublishTarget: repositoryOperation(lib, async (repo): Promise<ProposedTarget | null> => {
      const target = await findPublishTarget(repo, await repo.branches.getBranch())
      if (!target) return null
      const [tip] = await repo.refs.resolveCommits([`${remotesPrefix}${target.remote}/${target.branch}`])
      if (!tip) return target
      return { ...target, exists: true, ahead: await repo.commits.getCommitCount(`${tip}..HEAD`) }
    }),

    getDefaultBranch: repositoryOperation(lib, (repo, options?: DefaultBranchOptions) =>
      getDefaultBranch(lib, repo, logger, options),
    ),
  }
}
