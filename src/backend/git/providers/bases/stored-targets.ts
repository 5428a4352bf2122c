/*
 * Keeps the names of a branch's merge targets and of its base in configuration, one key for each
 * kind, and works out a base where no usable one is stored. The object built here reads and writes
 * single keys and checks names against the current refs. The two exported readers serve one
 * question instead, and clear its `pinnable` flag when a read fails, so that a doubtful answer
 * does not last. The base lookup tries the stored name first and turns to the reflogs when there
 * is none or its ref is missing.
 */
import type { QmWriteOptions } from '#backend/git/config/types.ts'
import { headsPrefix, remotesPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'
import { findRef } from '../refs/ref-list.ts'
import { getCheckoutSource, getPresentName, getReflogCreatedFrom } from './created-from.ts'
import { unreliable, type BaseQuestion } from './question.ts'
import type { StoredMergeKeys, StoredMergeTargets } from './types.ts'
import { qmBranchKey } from '#backend/git/records/qm-keys.ts'

const keyOf = {
  user: (branch: string) => qmBranchKey(branch, 'userMergeTarget'),
  detected: (branch: string) => qmBranchKey(branch, 'mergeTarget'),
  recorded: (branch: string) => qmBranchKey(branch, 'mergeBase'),
  /** In the repository's own configuration, where an editor keeps it. */
  legacy: (branch: string) => `branch.${branch}.vscode-merge-base`,
}

/** For a name that an inference stores for itself: nothing that it is about to answer becomes stale. */
export const keepInferred: QmWriteOptions = { skipInvalidation: ['branchOverviews', 'baseBranchName'] }

/**
 * Blank text counts as unset, so that a `??` after it moves on to the next key: ` main ` gives
 * `main`, and two spaces give undefined.
 */
const trimmed = (value: string | undefined) => value?.trim() || undefined

export function createStoredMergeTargets({ provider }: SubProviderContext): StoredMergeTargets {
  const read = (repoPath: string, key: string) => provider.config.getQmConfig(repoPath, key).then(trimmed)

  const targets: StoredMergeTargets = {
    getStoredUserMergeTargetBranchName: (repoPath, branch) => read(repoPath, keyOf.user(branch)),
    getStoredDetectedMergeTargetBranchName: (repoPath, branch) => read(repoPath, keyOf.detected(branch)),

    // The person's choice comes first, but a name without a ref is passed over: with `dev` chosen
    // and since deleted, and `main` detected, the answer is `main`. It returns the short name of
    // the ref that was found, not the stored text.
    async getStoredMergeTargetBranchName(repoPath, branch, { detectedOnly } = {}) {
      const user = detectedOnly ? undefined : await read(repoPath, keyOf.user(branch))
      const refs = await provider.refs.getRefs(repoPath)
      const record = [user, await read(repoPath, keyOf.detected(branch))]
        .map((name) => name && findRef(refs, name))
        .find(Boolean)
      return record ? shortRefName(record.name) : undefined
    },

    storeUserMergeTargetBranchName: (repoPath, branch, name) =>
      provider.config.setQmConfig(repoPath, keyOf.user(branch), name),
    storeMergeTargetBranchName: (repoPath, branch, name, options) =>
      provider.config.setQmConfig(repoPath, keyOf.detected(branch), name, options),
    storeBaseBranchName: (repoPath, branch, name, options) =>
      provider.config.setQmConfig(repoPath, keyOf.recorded(branch), name, options),

    // The prefix of the full ref decides, so a name that resolves outside both prefixes is
    // `missing` too.
    async classifyMergeTarget(repoPath, name, signal) {
      const ref = findRef(await provider.refs.getRefs(repoPath, signal), name)?.name
      return ref?.startsWith(headsPrefix) ? 'local' : ref?.startsWith(remotesPrefix) ? 'remote' : 'missing'
    },
  }
  return targets
}

export async function readStoredMergeKeys(
  question: BaseQuestion,
  branch: string,
  inferBase = false,
): Promise<StoredMergeKeys> {
  const { provider, repoPath, priority, signal } = question
  const { config } = provider
  // The results are taken apart by position, so this order has to match `StoredMergeKeys`.
  const reads = [
    config.getQmConfig(repoPath, keyOf.user(branch)),
    config.getQmConfig(repoPath, keyOf.detected(branch)),
    inferBase
      ? provider.branches.getBaseBranchName(repoPath, branch, { priority }, signal)
      : Promise.resolve(undefined),
    config.getQmConfig(repoPath, keyOf.recorded(branch)),
    // One read serves all branches.
    config
      .getConfigRegexAll(repoPath, '^branch\\..*\\.vscode-merge-base$')
      .then((all) => all.get(keyOf.legacy(branch))?.at(-1)),
  ]
  // Each read has its own handler: a failed one leaves undefined in its place and the others
  // stand. Cancellation still rejects the whole call.
  const [user, detected, inferred, recorded, legacy] = await Promise.all(
    reads.map((read) => read.then(trimmed, unreliable(question))),
  )
  return [user, detected, inferred, recorded, legacy]
}

/** What is stored as the base while it exists, else where the reflogs say that the branch came from. */
export async function readBaseBranchName(question: BaseQuestion, branch: string): Promise<string | undefined> {
  const { provider, repoPath, refs, priority, signal } = question
  const [, , , recorded, legacy] = await readStoredMergeKeys(question, branch)
  const stored = recorded ?? legacy
  if (stored) {
    const { name, missing } = await provider.refs.getSymbolicReferenceNameOrMissing(
      repoPath,
      stored,
      { priority },
      signal,
    )
    // A name that came from the editor's key is stored as the recorded base once it resolves, and
    // the recorded key wins over the editor's from then on.
    if (name && !recorded) await provider.branches.storeBaseBranchName(repoPath, branch, name, keepInferred)
    // Neither a name nor `missing` means that git could not tell. The stored text is then returned
    // as it is, but the answer must not be pinned.
    if (!name && !missing) question.pinnable = false
    if (!missing) return name ?? stored
  }

  // Prefers what a branch tracks: if it came from a local `main` with the upstream `origin/main`,
  // the base is the upstream.
  const upstreamOrOwnName = async (name: string | undefined) => {
    const record = name === undefined ? undefined : findRef(refs, await getPresentName(question, name))
    return record && shortRefName(record.upstream || record.symref || record.name)
  }
  const created = await getReflogCreatedFrom(question, branch)
  // The checkout source is looked up only when the name in the creation entry leads to no present
  // ref.
  return (
    created &&
    ((await upstreamOrOwnName(created.name)) ??
      (await upstreamOrOwnName(await getCheckoutSource(question, branch, created))))
  )
}
