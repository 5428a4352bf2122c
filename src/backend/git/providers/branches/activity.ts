/*
 * Records in configuration when a branch was last used, and reads those times back with the other
 * metadata of each branch. A record call finds the current branch, queues under that branch's key,
 * and writes only the kinds of activity whose last time is not recent. Times held in memory spare
 * most calls a configuration read, and worktrees of one repository share them because the key
 * holds the common path.
 */
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { splitBranchKey } from '#backend/git/config/config-output.ts'
import {
  applyBranchMetadataKey,
  isBranchMetadataKey,
  type BranchActivityKey,
  type GitBranchMetadata,
} from '#backend/git/records/branch.ts'
import { isDetachedHeadName } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'
import type { BranchActivity } from './types.ts'
import { branchFields } from '#backend/git/records/qm-keys.ts'

/**
 * Also the most by which a recorded time can lag behind steady activity.
 */
const activityThrottleMs = 5 * 60_000

/** Names one branch of one repository, from whichever of its worktrees. */
export const getBranchActivityKey = ({ cache }: SubProviderContext, repoPath: string, branch: string): string =>
  `${cache.getCommonPath(repoPath)}\0${branch}`

export function createBranchActivity(context: SubProviderContext): BranchActivity {
  const { cache, provider } = context
  /** When each kind of activity was last recorded, by branch. */
  const stamps = new Map<string, Map<BranchActivityKey, number>>()
  const writes = createKeyedQueue()

  // An unknown time becomes NaN, which fails the comparison and so counts as not recent. The
  // absolute difference keeps a time far in the future, as after a clock change, from blocking
  // writes until then. At 4:59 after the last record a key is skipped; at exactly 5:00 it is
  // handled again.
  async function record(repoPath: string, branch: string, keys: readonly BranchActivityKey[]) {
    const recorded = stamps.getOrInsert(getBranchActivityKey(context, repoPath, branch), new Map())
    const now = Date.now()
    const isRecent = (time = Number.NaN) => Math.abs(now - time) < activityThrottleMs
    for (const key of keys.filter((each) => !isRecent(recorded.get(each)))) {
      const configKey = `branch.${branch}.${key}`
      // Another back end may work in the same repository.
      const stored = Date.parse((await provider.config.getQmConfig(repoPath, configKey)) ?? '')
      // Adopts a recent stored time instead of the present one, so the wait runs from the write
      // that was really made: if that was 3 minutes ago, the next can follow in 2.
      recorded.set(key, isRecent(stored) ? stored : now)
      if (!isRecent(stored)) await provider.config.setQmConfig(repoPath, configKey, new Date(now).toISOString())
    }
  }

  // A failure is logged and not raised, so recording can't fail the operation that reported the
  // activity. A detached HEAD has no branch to record for.
  async function recordBranchActivity(repoPath: string, keys: readonly BranchActivityKey[]) {
    try {
      const name = (await provider.branches.getCurrentBranchReference(repoPath))?.name
      if (name === undefined || isDetachedHeadName(name)) return
      await writes.run(getBranchActivityKey(context, repoPath, name), () => record(repoPath, name, keys))
    } catch (err) {
      Logger.error(err, `Failed to record branch activity (${keys.join(', ')})`)
    }
  }

  return {
    getBranchMetadataMap: (repoPath) =>
      cache.getBranchMetadataMap(repoPath, async (commonPath, controller) => {
        const { values, failed } = await provider.config.getQmConfigMap(commonPath)
        // What could be read is still returned, but must not stay cached as the full answer.
        if (failed) controller.invalidate()
        const byBranch = new Map<string, GitBranchMetadata>()
        for (const [key, value] of values) {
          // A key that belongs to no branch gives an empty object here, and the check below drops
          // it.
          const { branch, field = '' } = splitBranchKey(key) ?? {}
          if (branch && isBranchMetadataKey(field))
            applyBranchMetadataKey(byBranch.getOrInsert(branch, {}), field, value)
        }
        return byBranch
      }),
    recordBranchActivity,
    onCurrentBranchAccessed: (repoPath) => recordBranchActivity(repoPath, [branchFields.lastAccessed]),
    onCurrentBranchModified: (repoPath) => recordBranchActivity(repoPath, [branchFields.lastModified]),
    onCurrentBranchAgentActivity: (repoPath) => recordBranchActivity(repoPath, [branchFields.agentLastActivity]),
    // Forgets only the times in memory. The next record reads the configuration again, and a
    // recent time there still holds back the write.
    clearBranchActivityStamps: (repoPath, branch) =>
      void stamps.delete(getBranchActivityKey(context, repoPath, branch)),
  }
}
