import type { FetchIntent, ProposedTarget, RepoFetchOutcome } from '#common/git/network.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { failureOutput } from '#backend/git/errors/failure-output.ts'
import { FetchError, PullError } from '#backend/git/errors/network-errors.ts'
import { MergeError } from '#backend/git/errors/commit-errors.ts'
import { parseGitBoolean } from '#backend/git/config/config-output.ts'
import type { OperationResult, WriteRunOptions } from '#backend/git/providers/operations/types.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { catchUpTo, fastForward, followRevision } from '../checkout/head-moves.ts'
import { workInReplica } from '../checkout/replica.ts'
import { getDefaultBranch, type DefaultBranchOptions } from '../facade/default-branch.ts'
import { hasGitErrorCode } from '../errors/git-command-error.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { mergeRevision } from '../facade/merge.ts'
import { prepareRebase } from '../facade/prepare-rebase.ts'
import { refusePaused } from '../facade/refuse-paused.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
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

/** All has come by then, and nothing is left to be stopped. */
const whole = (run: WriteRunOptions): WriteRunOptions => ({ ...run, cancellation: undefined })

const isOff = /^(?:false|no|off|0)$/i

function failOnConflict({ conflicted }: OperationResult): void {
  if (conflicted) throw new PullError({ reason: 'conflict' })
}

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
        const catchUp = (path: string, to: string) => catchUpTo(lib, lib.forRepo(path), to)
        const refusal = await remoteAccess.withRemote(repo, remote, intent, (run) =>
          repo.operations
            .fetch({ branch, pull: catchUp, pullSignal, preserveFetchHead: true }, run)
            .catch((err: unknown) => {
              if (FetchError.is(err, 'noRemoteReference')) return 'no-upstream' as const
              const isInTheWay = MergeError.is(err) || hasGitErrorCode(err, 'LOCAL_CHANGES')
              if (isInTheWay || FetchError.is(err, 'noFastForward')) return 'not-fast-forwarded' as const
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
      // For a branch that follows nothing, git says so.
      let integrate = async (run: WriteRunOptions): Promise<unknown> => repo.operations.pull({}, run)
      if (upstream && (await tipOf(ref))) {
        if (await repo.commits.isAncestorOf(ref, 'HEAD')) return
        if (upstream.remote && !(await repo.commits.isAncestorOf('HEAD', ref))) {
          const trackingRef = `refs/remotes/${upstream.remote}/${upstream.remoteBranch}`
          const { fetched, clonedCandidate } = await readTrackingRefReflog(repo, logger, trackingRef, before)
          const head = await tipOf('HEAD')
          // After a colleague's forced push the branch has only what an earlier fetch brought: nothing is to be merged.
          if (head && (fetched.has(head) || clonedCandidate === head)) {
            return followRevision(lib, repo, ref, 'pull: follow the upstream')
          }
        }
        const tip = await tipOf(ref)
        if (tip && (await fastForward(lib, repo, tip, 'pull'))) return
        await refusePaused(repo)
        const target = upstream.remote ? remotesPrefix + upstream.name : headsPrefix + upstream.name
        const read = (key: string) => repo.config.getConfig(key)
        const mode = (await read(`branch.${branch.name}.rebase`)) ?? (await read('pull.rebase'))
        const env = await credentials.gitCredentialEnvironment()
        if (mode !== undefined && !isOff.test(mode)) {
          // Somebody's forced push may have removed this person's commits there, and this branch is all that holds them.
          const { begin } = await prepareRebase(repo, target, { env, mayHaveLanded: false })
          // As a pull does, which stashes only where the person's settings say so.
          const autoStash = parseGitBoolean(await read('rebase.autoStash')) === true
          const options = { autoStash, keepMerges: mode.startsWith('m') }
          integrate = async (run) => {
            const rebase = (there: RepositoryHandle) =>
              begin(there, options, { ...whole(run), env: { ...env, ...run.env } })
            failOnConflict(await workInReplica(lib, repo, 'post-checkout', rebase))
          }
        } else if (mode !== undefined && (await read('pull.ff')) === undefined)
          integrate = async () => failOnConflict(await mergeRevision(lib, repo, target, { env }))
        else
          // Git decides by the settings, or says which of them it needs.
          integrate = async (run) => {
            const pullThere = (there: RepositoryHandle) =>
              there.operations.pull({ from: target }, whole(run)).then(
                () => undefined,
                (err: unknown) => {
                  if (!PullError.is(err, 'conflict')) throw err
                  return err
                },
              )
            const conflict = await workInReplica(lib, repo, 'post-merge', pullThere)
            if (conflict) throw conflict
          }
      }
      const pull = async () => {
        await remoteAccess.withRemote(repo, upstream?.remote ?? '.', 'user', (run) => integrate(run))
      }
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
