import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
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
import { currentBranchOf, resolveRef } from '../engine/git-port.ts'
import { findPausedRebaseOf } from '../engine/paused-rebase.ts'
import { readCommonDir } from '../engine/scratch-worktree.ts'
import { resolveSyncTarget } from '../engine/sync-target.ts'
import { applyCompose, findFirstCommit } from './apply-compose.ts'
import { branchTip } from './capture.ts'
import { ComposePreconditionError } from './compose-errors.ts'
import { readConventions } from './conventions.ts'
import type { ComposeHunk } from './hunks.ts'
import type { ChangeContext } from './model/analyze.ts'
import { defaultInputTokenBudget } from './model/prompt-inputs.ts'
import { namesOfPlan, readPayload, type ComposePayload } from './payload.ts'
import { planCompose, type ComposeDepth, type ComposeRequest, type PlannedComposition } from './plan-compose.ts'
import type { ComposeSource, ComposeTarget } from './plan.ts'
import { splitBranch } from './split-branch.ts'

export interface ComposeWish {
  /** A branch whose commits are regrouped; without one, the changes that are not committed. */
  source: string | undefined
  /** The first commit to regroup, in place of all that the branch has. Without a source, of the branch that is checked out. */
  from: string | undefined
  /** Regroups commits together with the changes on top of them. */
  withChanges: boolean
  /** A new branch for the result; without one, the source is rewritten. */
  target: string | undefined
  /** False puts the new branch in the place of the source. */
  keepOriginal: boolean
  /** Files and folders that stay as they are. */
  exclude: readonly string[]
  instructions: string | undefined
  depth: ComposeDepth
}

/** Regroups the changes of one working copy into commits. A person has approved whatever changes the repository. */
export interface ComposeService {
  /** Fails with what to do when no model can be asked. */
  requireModel(): Promise<void>
  /** Only asks the model. `apply` takes the answer's `applyPayload`. */
  plan(wish: ComposeWish & { intoBranches: boolean }, signal: AbortSignal): Promise<object>
  compose(wish: ComposeWish): Promise<object>
  apply(payload: string): Promise<object>
  split(wish: { branchName: string; baseBranch: string | undefined; instructions: string | undefined }): Promise<object>
  undo(undoId: string, force: boolean): Promise<object>
}

export interface ComposeParts {
  lib: GitLibrary
  events: BackendEventEmitter
  logger: ScopedLogger
  signing: Pick<Signing, 'withSigningGuard'>
  endpoints: Pick<ModelEndpoints, 'resolve'>
  /** What the task that works there says of its changes. */
  describeChange: (repoPath: string) => Pick<ChangeContext, 'issueUrl' | 'pullRequestUrl' | 'authoring'>
}

export interface Compositions {
  open: (repoPath: string) => ComposeService
  /** Ends what asks a model, and settles when nothing writes any more. */
  dispose(): Promise<void>
}

const maxRetries = 3

/** Their lines are secrets more often than not, and a name says enough to group them. */
const holdsSecrets = ({ fileName }: ComposeHunk): boolean =>
  /(?:^|\/)(?:\.env(?:\.[^/]*)?|[^/]*\.(?:pem|key|p12|pfx)|id_[a-z0-9]+)$/i.test(fileName)

const filterOf = (exclude: readonly string[] = []) =>
  exclude.length === 0
    ? undefined
    : ({ fileName }: ComposeHunk) =>
        !exclude.some((path) => fileName === path || fileName.startsWith(`${path.replace(/\/$/, '')}/`))

export function createCompositions(parts: ComposeParts): Compositions {
  const { lib, events, logger, signing, endpoints, describeChange } = parts
  const closing = new AbortController()
  const running = new Set<Promise<unknown>>()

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

  async function findTarget(repo: RepositoryHandle, branch: string, named?: string): Promise<string> {
    const target = await resolveSyncTarget(repo, named, branch)
    if (target) return target
    throw new ComposePreconditionError(
      `The branch that '${branch}' started from is not known. Set its merge target first.`,
    )
  }

  async function findSource(
    repo: RepositoryHandle,
    git: SyncGitPort,
    { source, from, withChanges }: ComposeWish,
  ): Promise<ComposeSource> {
    const isRange = from !== undefined || withChanges
    const name = source ?? (isRange ? await currentBranchOf(git) : null)
    if (name === null) {
      if (isRange) throw new ComposePreconditionError('No branch is checked out here. Name the one to compose.')
      return { type: 'workdir', stagedOnly: false, noUntracked: false }
    }
    if (!isRange) return { type: 'branch', name, mergeTarget: await findTarget(repo, name) }
    return {
      type: 'commit-range',
      branch: name,
      from: from ? await resolveRef(git, from) : await findFirstCommit(git, name, await findTarget(repo, name)),
      to: await branchTip(git, name),
      ...(withChanges && { includeWorkdir: {} }),
    }
  }

  async function plan(
    repo: RepositoryHandle,
    git: SyncGitPort,
    wish: ComposeWish & { intoBranches: boolean },
    signal: AbortSignal,
  ): Promise<{ planned: PlannedComposition; payload: ComposePayload }> {
    const { target: newBranchName, keepOriginal, exclude, instructions, depth, intoBranches } = wish
    await refusePaused(repo)
    const options = await modelOptions('compose', instructions, signal)
    const source = await findSource(repo, git, wish)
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
    const planned = await planCompose(request).catch((err: unknown) => {
      // Nobody says how much this model can read.
      if (!isTooLong(err)) throw err
      return planCompose({ ...request, condensed: true })
    })
    logger.info('composition planned', { phases: planned.phases, usage: planned.usage, stats: planned.diffStats })
    const named = isNew ? { ...target, name: namesOfPlan(planned.plan) } : target
    return {
      planned,
      payload: { source, target: named, plan: planned.plan, snapshot: planned.snapshot, exclude: [...exclude] },
    }
  }

  async function apply(repo: RepositoryHandle, git: SyncGitPort, payload: ComposePayload, signal: AbortSignal) {
    const { enabled, signingKey, gpgProgram } = await repo.config.getSigningConfig()
    const { source } = payload
    const named = source.type === 'branch' ? source.name : source.type === 'commit-range' ? source.branch : undefined
    const branch = named ?? (await currentBranchOf(git))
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
    announce(repo.path)
    const messages = new Map(
      payload.plan.branches.flatMap(({ commits }) => commits.map(({ id, message }) => [id, message] as const)),
    )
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
    if (branch === null) return work()
    const stateFolder = await readCommonDir(git)
    if (await findPausedRebaseOf(stateFolder, branch))
      throw new ComposePreconditionError(
        `'${branch}' is being rebased in one of its worktrees. Finish or abort that first.`,
      )
    await acquireSyncLock(stateFolder, branch)
    try {
      return await work()
    } finally {
      await releaseSyncLock(stateFolder, branch).catch(() => {})
    }
  }

  const operation = <Args extends unknown[], Result>(
    work: (repo: RepositoryHandle, git: SyncGitPort, signal: AbortSignal, ...args: Args) => Promise<Result>,
  ) => {
    const run = repositoryOperation(lib, (repo, ...args: Args) =>
      work(repo, createSyncGitPort(lib, repo.path), closing.signal, ...args),
    )
    return (repoPath: string, ...args: Args): Promise<Result> => {
      const result = run(repoPath, ...args)
      const end = result.catch(() => {}).finally(() => running.delete(end))
      running.add(end)
      return result
    }
  }

  const operations = {
    plan: operation(async (repo, git, closed, wish: ComposeWish & { intoBranches: boolean }, signal: AbortSignal) => {
      const { planned, payload } = await plan(repo, git, wish, AbortSignal.any([closed, signal]))
      const { diffStats, repairs, hunksCondensedCount, hunksFilteredCount, hunksRedactedCount } = planned
      const branches = planned.plan.branches.map(({ name, title, commits, partitions }) => ({
        ...(name && { name, title }),
        ...(partitions && { stack: partitions.map(({ branchName }) => branchName) }),
        commits: commits.map(({ id, message, hunkIndices }) => ({
          id,
          message,
          files: [...new Set(hunkIndices.map((index) => planned.fileNames.get(index)!))],
        })),
      }))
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
      const { payload } = await plan(repo, git, { ...wish, intoBranches: false }, signal)
      return apply(repo, git, payload, signal)
    }),
    apply: operation(async (repo, git, signal, text: string) => {
      const payload = readPayload(text)
      await refusePaused(repo)
      return apply(repo, git, payload, signal)
    }),
    split: operation(async (repo, git, signal, wish: Parameters<ComposeService['split']>[0]) => {
      await refusePaused(repo)
      const branch = await currentBranchOf(git)
      const options = await modelOptions('compose_split', wish.instructions, signal)
      const { undoId, partitions } = await splitBranch({
        ...options,
        git,
        branchName: wish.branchName,
        baseBranch: await findTarget(repo, branch ?? 'HEAD', wish.baseBranch),
        conventions: await readConventions(git, repo.path),
      })
      announce(repo.path)
      return {
        undoId,
        branches: partitions.map(({ branchName, title, commitIds }) => ({
          branchName,
          title,
          commits: commitIds.length,
        })),
      }
    }),
    undo: operation(async (repo, git, _signal, manifestId: string, force: boolean) => {
      await refusePaused(repo)
      try {
        return await whileAlone(git, await currentBranchOf(git), () => applyUndoManifest({ git, manifestId, force }))
      } finally {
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
      closing.abort()
      await Promise.all(running)
    },
  }
}

const isTooLong = (err: unknown) =>
  err instanceof QuillmereApiError && /context|too (?:long|large|many tokens)|maximum/i.test(err.message)

/** New commits would take the place of what a stopped merge or rebase still has to write. */
async function refusePaused(repo: RepositoryHandle): Promise<void> {
  const paused = await repo.pausedOps.getPausedOperationStatus({ force: true })
  if (paused) throw new ComposePreconditionError(`A ${paused.type} is in progress here. Finish or abort it first.`)
}
