/*
 * Stores a branch's merge target together with the state that it was derived from, and later tells
 * whether that record still holds. Resolving fills `inputs` and `dependsOn` in the context, and
 * these are then frozen into an entry with the tips of the refs. The check reads the same things
 * again and stops at the first difference.
 */
import { isDeepStrictEqual } from 'node:util'
import { getRefTip, summarizeRefList } from '../refs/ref-list.ts'
import { getPullRequestBaseCandidate, readFallbackDefault, resolveBase } from './inference.ts'
import { isSelfAtTip } from './nearest-target.ts'
import { getShallowStamp } from '../refs/commit-answers.ts'
import type { BaseInferenceContext, BaseQuestion } from './question.ts'
import { readStoredMergeKeys } from './stored-targets.ts'
import type { BaseOptions, MergeTargetEntry } from './types.ts'

/** What tells two questions about one branch apart. */
export const mergeTargetKey = (branch: string, options: BaseOptions): string =>
  JSON.stringify([
    branch,
    options.preferredTarget,
    options.defaultBranch,
    ...[
      options.skipUserTarget,
      options.inferBase,
      options.getAssociatedPullRequest,
      options.getFallbackDefaultBranch,
    ].map(Boolean),
  ])

/**
 * Compared as a whole, so a change to any listed setting makes the entry stale.
 */
const readConfigKey = ({ provider, repoPath, signal }: BaseQuestion) =>
  provider.branches.getAheadOfBaseConfigListing(repoPath, signal)

/** The answer, with a record of everything that it depended on. */
export async function resolveMergeTarget(
  context: BaseInferenceContext,
  branch: string,
  options: BaseOptions,
): Promise<MergeTargetEntry> {
  // Read before the base is resolved: if the config changes meanwhile, the entry holds the old key
  // and fails the next check.
  const [configKey, shallow] = await Promise.all([readConfigKey(context), getShallowStamp(context)])
  const { kind, target } = await resolveBase(context, branch, options)
  // `selfAtTip` has to come before `tips`, because it may consult further refs, which then belong
  // in the map.
  return {
    ...context.inputs,
    result: target,
    selfAtTip: kind === 'target' && target !== undefined && (await isSelfAtTip(context, target.ref, branch)),
    tips: new Map(Array.from(context.dependsOn, (ref) => [ref, getRefTip(context.refs, ref)])),
    replaced: summarizeRefList(context.refs).replaced,
    shallow,
    configKey,
  }
}

export async function isMergeTargetCurrent(
  question: BaseQuestion,
  branch: string,
  entry: MergeTargetEntry,
  options: BaseOptions,
): Promise<boolean> {
  const { provider, cache, repoPath, refs, signal } = question
  // These tests need only the ref list at hand, so they go before the awaited reads. An empty list
  // proves nothing and counts as stale.
  if (refs.length === 0 || entry.replaced !== summarizeRefList(refs).replaced) return false
  if (entry.tips.entries().some(([ref, tip]) => getRefTip(refs, ref) !== tip)) return false
  if (entry.configKey !== (await readConfigKey(question))) return false

  /** Each input that was consulted, with how it is read now. */
  const inputs: [recorded: unknown, read: () => Promise<unknown>][] = [
    [entry.shallow, () => getShallowStamp(question)],
    [entry.stored, () => readStoredMergeKeys(question, branch, options.inferBase)],
    [entry.localDefault, () => provider.branches.getLocalDefaultBranchName(repoPath, undefined, signal)],
    [
      entry.remoteDefault?.name,
      async () =>
        (await cache.peekDefaultBranchName(repoPath, entry.remoteDefault!.remote)?.catch(() => null)) ?? false,
    ],
    [entry.fallbackDefault, () => readFallbackDefault(question, options)],
    [entry.pullRequest, async () => (await getPullRequestBaseCandidate(question, branch, options))?.ref],
  ]
  // An undefined input was not consulted, so its read is not run; that is why `remoteDefault!`
  // above holds. Null matches a read that finds nothing, except for the remote default, where
  // `false` stands for an empty cache and matches no recorded value.
  for (const [recorded, read] of inputs) {
    if (recorded !== undefined && !isDeepStrictEqual(recorded, (await read()) ?? null)) return false
  }
  return true
}
