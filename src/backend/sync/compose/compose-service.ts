/*
 * Plans how changes are regrouped by asking a model, then writes the planned commits and branches
 * to a repository. The public operations go through one wrapper that hands them a repository
 * handle, a git port and a shared abort signal, and keeps track of them until they settle.
 * Planning ends in a payload, and applying needs nothing else but the repository, so the two can
 * be separate calls with JSON in between, or run back to back in `compose`. What moves refs does
 * so while the branch is locked, after a check that no merge or rebase is paused.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { describePaused } from '#backend/repos/facade/refuse-paused.ts'
import { repositoryOperation } from '#backend/repos/facade/repository-operation.ts'
import { createSyncGitPort, type SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import { acquireSyncLock, releaseSyncLock } from '#backend/repos/network/sync-lock.ts'
import { unattendedCaller, type Signing } from '#backend/repos/signing/signing-guard.ts'
import { createAiProxyModel } from '../ai/ai-proxy-model.ts'
import type { ModelEndpoints } from '../ai/model-endpoints.ts'
import { QuillmereApiError } from '../ai/model-session.ts'
import { modelUserAgent, requireModelEndpoint } from '../ai/model-port.ts'
import { applyUndoManifest } from '../engine/apply-undo-manifest.ts'
import { currentBranchOf } from '../engine/git-port.ts'
import { findPausedRebaseOf } from '../engine/paused-rebase.ts'
import { applyCompose } from './apply-compose.ts'
import { ComposePreconditionError } from './compose-errors.ts'
import { filterOf, findComposeSource, findMergeTarget, holdsSecrets, type ComposeWish } from './compose-wish.ts'
import { readConventions } from './conventions.ts'
import type { ChangeContext } from './model/analyze.ts'
import { defaultInputTokenBudget } from './model/prompt-inputs.ts'
import { namesOfPlan, readPayload, type ComposePayload } from './payload.ts'
import { planCompose, type ComposeRequest, type PlannedComposition } from './plan-compose.ts'
import type { ComposeTarget } from './plan.ts'
import { applySplit, planSplit } from './split-branch.ts'

/** Regroups the changes of one working copy into commits. A person has approved whatever changes the repository. */
export interface ComposeService {
  /** Fails with what to do when no model can be asked. */
  requireModel(): Promise<void>
  /** Only asks the model. `apply` takes the answer's `applyPayload`. */
  plan(wish: ComposeWish & { intoBranches: boolean }, signal: AbortSignal): Promise<object>
  /**
   * Plans and applies in one call, with `intoBranches` off: a new branch is asked for only if the
   * wish names a `target`.
   */
  compose(wish: ComposeWish): Promise<object>
  /**
   * Asks no model. The plan, the snapshot and the excluded paths all travel in the payload.
   */
  apply(payload: string): Promise<object>
  /**
   * Without a `baseBranch`, the merge target of the branch that is checked out is looked up, and
   * the split fails if none is known.
   */
  split(wish: { branchName: string; baseBranch: string | undefined; instructions: string | undefined }): Promise<object>
  /**
   * Takes the `undoId` that `apply`, `compose` or `split` returned.
   */
  undo(undoId: string, force: boolean): Promise<object>
}

/**
 * What the services of all repositories share. `describeChange` is called for each plan, so it may
 * answer differently from one to the next.
 */
export interface ComposeParts {
  lib: GitLibrary
  events: BackendEventEmitter
  logger: ScopedLogger
  signing: Pick<Signing, 'withSigningGuard'>
  endpoints: Pick<ModelEndpoints, 'resolve'>
  /** What the task that works there says of its changes. */
  describeChange: (repoPath: string) => Pick<ChangeContext, 'issueUrl' | 'pullRequestUrl' | 'authoring'>
}

/**
 * The services it opens share one abort signal and one set of running work, so disposing of it
 * concerns them all.
 */
export interface Compositions {
  open: (repoPath: string) => ComposeService
  /** Ends what asks a model, and settles when nothing writes any more. */
  dispose(): Promise<void>
}

/**
 * Goes to `plan` and `split` alike. The condensed second try in `plan` gets the same number again,
 * not what the first one left over.
 */
const maxRetries = 3

export function createCompositions(parts: ComposeParts): Compositions {
  const { lib, events, logger, signing, endpoints, describeChange } = parts
  // Aborted by `dispose` and never renewed, so an operation that starts afterwards receives a
  // signal that is aborted already.
  const closing = new AbortController()
  // One promise for each operation that has not settled yet. These promises never reject.
  const running = new Set<Promise<unknown>>()

  // The options that `plan` and `split` have in common. The endpoint is asked for on each call,
  // and without one this throws before a prompt is built.
  async function modelOptions(feature: string, instructions: string | undefined, signal: AbortSignal) {
    const endpoint = await requireModelEndpoint(endpoints)
    return {
      model: createAiProxyModel({ ...endpoint, feature, userAgent: modelUserAgent }),
      instructions,
      maxRetries,
      condensed: false,
      redactHunkContent: holdsSecrets,
      inputTokenBudget: defaultInputTokenBudget,
      onProgress: (step: string) => logger.debug('composing', { step }),
      signal,
    }
  }

  // A paused merge or a missing endpoint ends this before the source is looked up. The wish is
  // used up here: whatever `apply` needs of it has to go into the payload.
  async function plan(
    repo: RepositoryHandle,
    git: SyncGitPort,
    wish: ComposeWish & { intoBranches: boolean },
    signal: AbortSignal,
  ): Promise<{ planned: PlannedComposition; payload: ComposePayload }> {
    const { target: newBranchName, keepOriginal, exclude, instructions, depth, intoBranches } = wish
    await refusePaused(repo)
    const options = await modelOptions('compose', instructions, signal)
    const source = await findComposeSource(repo, git, wish)
    // A wish for several branches, or for one with a given name, makes a `branch` target;
    // otherwise it is `auto`. `keepOriginal` has a say only in the first case.
    const isNew = intoBranches || newBranchName !== undefined
    const target: ComposeTarget = isNew ? { type: 'branch', preserveOriginal: keepOriginal } : { type: 'auto' }
    const request: ComposeRequest = {
      ...options,
      ...describeChange(repo.path),
      git,
      source,
      target,
      newBranchName,
      depth,
      hunkFilter: filterOf(exclude),
      conventions: await readConventions(git, repo.path),
      strategy: { branchSplitting: 'balanced', splitting: 'balanced' },
    }
    // The first try is not condensed. Only an error that `isTooLong` recognises leads to a second
    // one, and if that fails too, its error goes to the caller.
    const planned = await planCompose(request).catch((err: unknown) => {
      // Nobody says how much this model can read.
      if (!isTooLong(err)) throw err
      // Same request but for one flag, so the source and the conventions are not read twice.
      return planCompose({ ...request, condensed: true })
    })
    logger.info('composition planned', { phases: planned.phases, usage: planned.usage, stats: planned.diffStats })
    // The names come out of the plan, so the target can't have them any sooner.
    const named = isNew ? { ...target, name: namesOfPlan(planned.plan) } : target
    return {
      planned,
      payload: { source, target: named, plan: planned.plan, snapshot: planned.snapshot, exclude: [...exclude] },
    }
  }

  // Checks for a pause again, because the payload may be applied long after it was planned.
  async function apply(repo: RepositoryHandle, git: SyncGitPort, payload: ComposePayload, signal: AbortSignal) {
    await refusePaused(repo)
    const { enabled, signingKey, gpgProgram } = await repo.config.getSigningConfig()
    const { source } = payload
    // The branch to lock. A source that names none is the working copy, which takes the branch
    // that is checked out, or null if HEAD is detached.
    const named = source.type === 'branch' ? source.name : source.type === 'commit-range' ? source.branch : undefined
    const branch = named ?? (await currentBranchOf(git))
    // The lock goes around the signing guard, so the branch stays locked until the guard has let
    // go as well.
    const { undoId, commitShas, partitions, unappliedHunkIndices } = await whileAlone(git, branch, () =>
      signing.withSigningGuard(repo, 'commit', unattendedCaller, () =>
        applyCompose({
          ...payload,
          git,
          hunkFilter: filterOf(payload.exclude),
          signing: { enabled, signingKey, gpgProgram },
          signal,
        }),
      ),
    )
    // Skipped when applying throws, whereas `undo` announces in either case.
    announce(repo.path)
    // Relies on ids that are unique across all branches of the plan: a repeated one would show the
    // later message for both.
    const messages = new Map(
      payload.plan.branches.flatMap(({ commits }) => commits.map(({ id, message }) => [id, message] as const)),
    )
    // The subject is the first line, so 'Add parser\n\nDetails' gives 'Add parser'. Empty lists
    // are left out of the answer.
    return {
      undoId,
      commits: Object.entries(commitShas).map(([id, sha]) => ({ sha, subject: messages.get(id)!.split('\n', 1)[0] })),
      ...(partitions.length > 0 && { branches: partitions.map(({ branchName, title }) => ({ branchName, title })) }),
      ...(unappliedHunkIndices.length > 0 && { leftUncommitted: unappliedHunkIndices.length }),
    }
  }

  const announce = (repoPath: string) => void events.emit('git-changed', { repoPath, scopes: ['all'] })

  /** Nobody syncs or composes the branch meanwhile, in whatever process. */
  async function whileAlone<Result>(git: SyncGitPort, branch: string | null, work: () => Promise<Result>) {
    // With a detached HEAD there is no branch to lock, so the work just runs.
    if (branch === null) return work()
    // The common folder belongs to all worktrees of the repository, so the lock and the search for
    // a paused rebase reach across them.
    const stateFolder = await git.findCommonGitDir()
    if (await findPausedRebaseOf(stateFolder, branch))
      throw new ComposePreconditionError(
        `'${branch}' is being rebased in one of its worktrees. Finish or abort that first.`,
      )
    // Stands before the `try`: a lock that was not obtained must not be released, as it may be
    // somebody else's.
    await acquireSyncLock(stateFolder, branch)
    try {
      return await work()
    } finally {
      // A failed release must not take the place of the result or the error of the work.
      await releaseSyncLock(stateFolder, branch).catch(() => {})
    }
  }

  // Turns work on an open repository into a function that takes a path, and registers each run for
  // `dispose`.
  const operation = <Args extends unknown[], Result>(
    work: (repo: RepositoryHandle, git: SyncGitPort, signal: AbortSignal, ...args: Args) => Promise<Result>,
  ) => {
    const run = repositoryOperation(lib, (repo, ...args: Args) =>
      work(repo, createSyncGitPort(lib, repo.path), closing.signal, ...args),
    )
    return (repoPath: string, ...args: Args): Promise<Result> => {
      const result = run(repoPath, ...args)
      // The caller still sees a failure through `result`; `end` swallows it, so that `Promise.all`
      // in `dispose` waits for everything and doesn't stop at the first failure. The callback may
      // refer to `end`, since it runs after the assignment.
      const end = result.catch(() => {}).finally(() => running.delete(end))
      running.add(end)
      return result
    }
  }

  const operations = {
    plan: operation(async (repo, git, closed, wish: ComposeWish & { intoBranches: boolean }, signal: AbortSignal) => {
      // Ends as soon as either the caller gives up or the compositions are disposed of.
      const { planned, payload } = await plan(repo, git, wish, AbortSignal.any([closed, signal]))
      const { diffStats, repairs, hunksCondensedCount, hunksFilteredCount, hunksRedactedCount } = planned
      // An empty name is left out together with its title. Files are listed once: hunks 0 and 1 in
      // `a.ts` and 2 in `b.ts` give `a.ts`, `b.ts`.
      const branches = planned.plan.branches.map(({ name, title, commits, partitions }) => ({
        ...(name && { name, title }),
        ...(partitions && { stack: partitions.map(({ branchName }) => branchName) }),
        commits: commits.map(({ id, message, hunkIndices }) => ({
          id,
          message,
          files: [...new Set(hunkIndices.map((index) => planned.fileNames.get(index)!))],
        })),
      }))
      // Zero counts and empty repairs are left out, so a key that is there has something to
      // report.
      return {
        branches,
        diffStats,
        ...(repairs.length > 0 && { repairs: repairs.map(({ detail }) => detail) }),
        ...(hunksCondensedCount > 0 && { hunksCondensedCount }),
        ...(hunksFilteredCount > 0 && { hunksFilteredCount }),
        ...(hunksRedactedCount > 0 && { hunksRedactedCount }),
        applyPayload: JSON.stringify(payload),
      }
    }),
    compose: operation(async (repo, git, signal, wish: ComposeWish) => {
      // The payload stays in memory here and skips `readPayload`. `apply` notices a merge that was
      // paused while the model was answering.
      const { payload } = await plan(repo, git, { ...wish, intoBranches: false }, signal)
      return apply(repo, git, payload, signal)
    }),
    apply: operation(async (repo, git, signal, text: string) => {
      return apply(repo, git, readPayload(text), signal)
    }),
    split: operation(async (repo, git, signal, wish: Parameters<ComposeService['split']>[0]) => {
      // Checked before the model is asked, to spare a useless request, and once more afterwards,
      // since the answer takes time.
      await refusePaused(repo)
      const branch = await currentBranchOf(git)
      const options = await modelOptions('compose_split', wish.instructions, signal)
      const planned = await planSplit({
        ...options,
        git,
        branchName: wish.branchName,
        baseBranch: await findMergeTarget(repo, branch ?? 'HEAD', wish.baseBranch),
        conventions: await readConventions(git, repo.path),
      })
      await refusePaused(repo)
      // Locks the branch that the plan was made for, whatever is checked out by now.
      const undoId = await whileAlone(git, planned.originalBranchName, () => applySplit(git, planned))
      announce(repo.path)
      return {
        undoId,
        branches: planned.partitions.map(({ branchName, title, commitIds }) => ({
          branchName,
          title,
          commits: commitIds.length,
        })),
      }
    }),
    undo: operation(async (repo, git, _signal, manifestId: string, force: boolean) => {
      await refusePaused(repo)
      try {
        const undo = () => applyUndoManifest({ git, manifestId, force })
        return await whileAlone(git, await currentBranchOf(git), undo)
      } finally {
        // Listeners are told after a failure too, so that they look again whatever the undo got
        // done.
        announce(repo.path)
      }
    }),
  }

  return {
    open: (repoPath) => ({
      async requireModel() {
        await requireModelEndpoint(endpoints)
      },
      plan: (wish, signal) => operations.plan(repoPath, wish, signal),
      compose: (wish) => operations.compose(repoPath, wish),
      apply: (payload) => operations.apply(repoPath, payload),
      split: (wish) => operations.split(repoPath, wish),
      undo: (undoId, force) => operations.undo(repoPath, undoId, force),
    }),
    async dispose() {
      // Aborting comes first, or the wait would last until the model has answered. Work that
      // ignores the signal, such as an undo, is waited for to its end.
      closing.abort()
      await Promise.all(running)
    },
  }
}

/**
 * Goes by the wording, and only for errors of the model's API: 'Request too large' matches, 'Rate
 * limit reached' does not.
 */
const isTooLong = (err: unknown) =>
  err instanceof QuillmereApiError && /context|too (?:long|large|many tokens)|maximum/i.test(err.message)

/** New commits would take the place of what a stopped merge or rebase still has to write. */
async function refusePaused(repo: RepositoryHandle): Promise<void> {
  // Undefined means that nothing is paused. Otherwise the text becomes the message of the error.
  const reason = await describePaused(repo)
  if (reason !== undefined) throw new ComposePreconditionError(reason)
}
