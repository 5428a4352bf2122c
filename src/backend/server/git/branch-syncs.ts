import { withTimeout } from '#common/async/cancellation.ts'
import type { SyncResolution } from '#common/git/branch-sync.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { BranchSyncEngine } from '#backend/repos/batch/ports.ts'
import type { createWorktreeDiscovery } from '#backend/repos/discovery/discovery.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import { unattendedCaller } from '#backend/repos/signing/signing-guard.ts'
import type { ModelEndpoints } from '#backend/sync/ai/model-endpoints.ts'
import { createBranchSyncs, type BranchSyncs } from '#backend/sync/engine/branch-sync-service.ts'
import type { BranchSyncParts } from '#backend/sync/engine/sync-parts.ts'
import { createConflictResolver } from '#backend/sync/resolve/conflict-resolver.ts'
import { createSourceParser } from '#backend/sync/resolve/source/source-parser.ts'
import type { GitEngines } from '#backend/tools/git/git-services.ts'
import type { ServiceContext } from '../services.ts'

/** Creates the services that bring branches up to date, one working copy at a time. */
export function createBranchSyncServices(
  context: ServiceContext,
  {
    modelEndpoints,
    ...parts
  }: Omit<BranchSyncParts, 'logger' | 'conflictResolver'> & { modelEndpoints: ModelEndpoints },
): BranchSyncs {
  const { onShutdown, onRelease } = context
  const logger = context.logger.child('branch-sync')
  const parser = createSourceParser()
  onRelease(() => parser[Symbol.dispose]())
  const conflictResolver = createConflictResolver({ lib: parts.lib, endpoints: modelEndpoints, parser, logger })
  const branchSyncs = createBranchSyncs({ ...parts, conflictResolver, logger })
  onShutdown(() => branchSyncs.dispose())
  return branchSyncs
}

/** The branch-sync engine for a batch. It applies every result at once without showing it, and pushes by itself. */
export const createBatchSyncEngine =
  (branchSyncs: BranchSyncs) =>
  (path: string): BranchSyncEngine => {
    const service = branchSyncs.open(path)
    return {
      status: (branch) => service.status(branch),
      detect: (...args) => service.detect(...args).catch(() => undefined),
      async update({ branch, operation: type, onto }) {
        const { applied, conflicted, status, errors } = await service.run({
          type,
          onto,
          branch,
          autoApply: true,
          pushAfterUpdate: false,
          // Nobody would look at what it decided.
          ai: false,
          caller: unattendedCaller,
        })
        if (conflicted) return 'conflict'
        if (!applied && status !== 'up-to-date')
          throw new Error(errors[0]?.message ?? `'${branch}' could not be updated.`)
        return 'updated'
      },
      rollback: (branch, expectedResultSha) => service.undoApply(branch, expectedResultSha),
    }
  }

/**
 * How long an update waits for a fetch. A host that can't be reached may take minutes to show that, and then the last
 * known state of the remote is used.
 */
const maxFetchWaitMs = 15_000

/**
 * The sync service for agents' tools. Nobody is there to unlock a key, and the agent may have renamed the branch a
 * moment ago.
 */
export const createSyncServiceForTools =
  ({
    branchSyncs,
    git,
    discovery,
  }: {
    branchSyncs: BranchSyncs
    git: Pick<GitService, 'fetch'>
    discovery: Pick<ReturnType<typeof createWorktreeDiscovery>, 'followRenamedBranches'>
  }): GitEngines['createSyncService'] =>
  (path) => {
    const service = branchSyncs.open(path)
    return {
      ...service,
      async detect() {
        await discovery.followRenamedBranches(path)
        return service.detect()
      },
      async status(branch) {
        await discovery.followRenamedBranches(path)
        const [status, review] = [await service.status(branch), await service.review(branch)]
        return { ...status, ...(review && { ...review, resolutions: withoutLines(review.resolutions) }) }
      },
      async run(request) {
        // Else a branch would pass for up to date with what its target was at the last fetch.
        const fetchFailure = await withTimeout(git.fetch(path, 'unattended'), maxFetchWaitMs).then(
          () => undefined,
          errorMessage,
        )
        const result = await service.run({ ...request, ai: true, caller: unattendedCaller })
        return {
          ...result,
          ...(fetchFailure !== undefined && {
            fetchError: `Not every remote could be fetched before the update, so its target may have newer commits: ${fetchFailure}`,
          }),
          resolutions: withoutLines(result.resolutions),
        }
      },
    }
  }

/** Resolutions without their lines. These would fill the agent's context, and it can read them in the files. */
const withoutLines = (resolutions: readonly SyncResolution[]) =>
  resolutions.map(({ hunks: _, versions: __, ...resolution }) => resolution)
