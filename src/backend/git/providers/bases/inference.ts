/*
 * Settles which ref a branch is compared with by trying one source after another: the caller's
 * preferred name, the stored names, the base of a pull request, and last the nearer of the
 * creation source and the default branch. The first source that resolves to a target ends the
 * search, so later and costlier ones are not read. What each step learned is written to
 * `context.inputs`, which a later check compares with the present state. Steps that write to the
 * repository also clear `context.pinnable`, because the inputs noted before the write no longer
 * describe it.
 */
import type { BaseTier } from '#common/git/bases.ts'
import { splitByRemoteNames } from '#backend/git/records/branch.ts'
import { headsPrefix, remotesPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import { getRef } from '../refs/ref-list.ts'
import { getCreatedFromSource } from './created-from.ts'
import {
  getNamedTarget,
  getNearestForkTarget,
  getUpstreamContender,
  getUpstreamNearestForkTarget,
  isNearer,
  isSelfAtTip,
  readLocalDefault,
} from './nearest-target.ts'
import { consultRef, unreliable, type BaseInferenceContext, type BaseQuestion } from './question.ts'
import { keepInferred, readStoredMergeKeys } from './stored-targets.ts'
import type { BaseOptions, BaseTarget, MergeTarget } from './types.ts'

/** `upstream`: the branch is the default branch itself, and is measured against its own upstream, if it has one. */
export type BaseResolution = { kind: 'target' | 'upstream' | 'none'; target?: MergeTarget }

const withTier = (target: BaseTarget | undefined, tier: BaseTier): MergeTarget | undefined =>
  target && { ...target, tier }

/** Decides which ref a branch is measured against, and notes in the context what that depended on. */
export async function resolveBase(
  context: BaseInferenceContext,
  branch: string | undefined,
  options: BaseOptions,
): Promise<BaseResolution> {
  // Without a branch name there is nothing stored to look up, so only the preferred name and,
  // further down, the default branch can answer.
  const named =
    (await getPreferredTarget(context, branch, options)) ??
    (branch && (await getStoredBaseTarget(context, branch, options)))
  if (named) return { kind: 'target', target: named }

  // The default branch has to be known before the creation source is read: with `main` as both
  // branch and default, the answer is its upstream, or no target at all, and not a comparison of
  // `main` with itself.
  const defaultBranch = await getDefaultBranchForBase(context, options)
  if (branch !== undefined && branch === defaultBranch) {
    return { kind: 'upstream', target: withTier(await getSelfUpstreamTarget(context, branch), 'upstream') }
  }
  const source = branch && (await getCreatedFromSource(context, branch))
  const target = await getCreatedFromForkTarget(context, source, defaultBranch)
  return { kind: target ? 'target' : 'none', target }
}

async function getPreferredTarget(context: BaseInferenceContext, branch: string | undefined, options: BaseOptions) {
  const name = options.preferredTarget?.trim()
  // A preferred name that means this branch, or its copy on a remote, at the measured commit would
  // leave nothing to compare. The same copy at another commit is kept, since it shows what is not
  // pushed yet.
  if (!name || (branch !== undefined && (await isSelfAtTip(context, name, branch)))) return undefined
  return withTier(await getNamedTarget(context, name), 'preferred')
}

/** A stored name that no longer exists is passed over. */
async function getStoredBaseTarget(context: BaseInferenceContext, branch: string, options: BaseOptions) {
  const { provider, repoPath, inputs } = context
  // The whole list is kept, with the names that go unused, so that a change to one of them later
  // shows up as a difference.
  inputs.stored = await readStoredMergeKeys(context, branch, options.inferBase)
  const [user, detected, inferred, recorded, legacy] = inputs.stored
  // A name given by the user is taken exactly. The others may give way to the remote branch that
  // they track, when the branch left that one later.
  const find = async (name: string | undefined, tier: BaseTier) =>
    name === undefined
      ? undefined
      : withTier(await (tier === 'user' ? getNamedTarget : getNearestForkTarget)(context, name), tier)

  // `detected ?? inferred` is settled before the lookup, so an inferred name is not tried after a
  // detected one that resolves to nothing.
  const chosen =
    (await find(options.skipUserTarget ? undefined : user, 'user')) ?? (await find(detected ?? inferred, 'detected'))
  if (chosen) return chosen

  // Reached only when the names above gave no target. Once asked, `inputs.pullRequest` holds a ref
  // or null; undefined means that the question was not put, and the later check then skips it.
  if (options.getAssociatedPullRequest) {
    const candidate = await getPullRequestBaseCandidate(context, branch, options)
    const target = await find(candidate?.ref, 'pr')
    inputs.pullRequest = candidate?.ref ?? null
    // The base of a stacked pull request changes as the ones below it are merged.
    if (target && !candidate?.stacked) {
      await provider.branches.storeMergeTargetBranchName(repoPath, branch, target.ref, {
        skipInvalidation: ['branchOverviews'],
      })
      // `inputs.stored` was read before this write and is out of date now.
      context.pinnable = false
    }
    if (target) return target
  }

  // The older key counts only where the newer one is absent. When it gives a target, its name is
  // copied to the newer key as it was stored, even if the nearest target turned out to be the
  // branch that it tracks.
  const target = await find(recorded ?? legacy, 'recorded')
  if (target && legacy && !recorded) {
    await provider.branches.storeBaseBranchName(repoPath, branch, legacy, keepInferred)
    context.pinnable = false
  }
  return target
}

/**
 * Combines the remote of the branch with the base's name: remote `origin` and base `main` give
 * `origin/main`. A branch without a remote gives nothing, even if it has a pull request.
 */
export function getPullRequestBaseCandidate(
  question: BaseQuestion,
  name: string,
  { getAssociatedPullRequest }: BaseOptions,
) {
  const { provider, repoPath, signal } = question
  // One async function around all the reads lets a single `catch` cover them, including a callback
  // that throws at once.
  const read = async () => {
    const pullRequest = await getAssociatedPullRequest?.()
    const base = pullRequest?.refs?.base?.branch?.trim()
    const branch = base ? await provider.branches.getBranch(repoPath, name, {}, signal) : undefined
    const remote = branch && (await provider.branches.branchRemoteNames(repoPath, branch)).remote
    return remote === undefined ? undefined : { ref: `${remote}/${base}`, stacked: Boolean(pullRequest?.stack) }
  }
  return read().catch(unreliable(question))
}

/**
 * A blank name counts as none. Null stands for "asked, and there was none", which the stored
 * inputs tell apart from undefined.
 */
export const readFallbackDefault = async (question: BaseQuestion, options: BaseOptions): Promise<string | null> =>
  (await options.getFallbackDefaultBranch?.().catch(unreliable(question)))?.trim() || null

async function getDefaultBranchForBase(
  context: BaseInferenceContext,
  options: BaseOptions,
): Promise<string | undefined> {
  const { provider, repoPath, inputs, priority, signal } = context
  const localDefault = await readLocalDefault(context)
  if (localDefault) return localDefault

  const remotes = await provider.branches.getPreferredRemotes(repoPath, signal)
  // `origin/main` becomes `main` if that local branch is listed, and stays as it is otherwise. The
  // short form matters because the result is compared with plain branch names.
  const preferListedLocalBranch = (name: string) => {
    const local = splitByRemoteNames(name, remotes)?.name
    return local !== undefined && consultRef(context, headsPrefix + local) ? local : name
  }
  const [remote] = remotes
  if (options.defaultBranch === 'remote' && remote !== undefined) {
    const name = await provider.branches.getDefaultBranchName(repoPath, remote, { priority }, signal)
    // Noted before the name is tested, so that an empty answer counts as consulted too. The
    // fallback is then tried.
    inputs.remoteDefault = { remote, name: name ?? null }
    if (name) return preferListedLocalBranch(name)
  }
  if (!options.getFallbackDefaultBranch) return undefined
  inputs.fallbackDefault = await readFallbackDefault(context, options)
  return inputs.fallbackDefault ? preferListedLocalBranch(inputs.fallbackDefault) : undefined
}

/** What the branch was created from, unless it has left the default branch since, as after a rebase onto it. */
async function getCreatedFromForkTarget(
  context: BaseInferenceContext,
  source: string | undefined,
  defaultBranch: string | undefined,
) {
  const find = async (name: string | undefined) => (name ? getUpstreamNearestForkTarget(context, name) : undefined)
  // A source that is the default branch, whether written `main` or `refs/heads/main`, is left to
  // the second lookup. It is measured once and gets the tier `default`.
  const isDefault = source !== undefined && shortRefName(source) === defaultBranch
  const [created, byDefault] = await Promise.all([find(isDefault ? undefined : source), find(defaultBranch)])
  // A tie goes to the creation source, because equal fork points are not nearer. If the source was
  // left at one commit and the default branch at a later one on the same line, the default branch
  // wins.
  const defaultWins = !created || (byDefault && (await isNearer(context, byDefault, created)))
  return defaultWins ? withTier(byDefault, 'default') : withTier(created, 'recorded')
}

async function getSelfUpstreamTarget(context: BaseInferenceContext, branch: string): Promise<BaseTarget | undefined> {
  // In a fork, the branch of the same name on the remote `upstream` goes before the configured
  // upstream. One that is configured but no longer listed gives no target.
  const contender = await getUpstreamContender(context, headsPrefix + branch)
  const ref = contender ? remotesPrefix + contender : getRef(context.refs, headsPrefix + branch)?.upstream
  return ref && consultRef(context, ref) ? getNamedTarget(context, shortRefName(ref)) : undefined
}
