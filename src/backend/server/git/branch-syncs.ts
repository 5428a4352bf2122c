import type { BranchSyncEngine } from '#backend/repos/batch/ports.ts'
import { unattendedCaller } from '#backend/repos/signing/signing-guard.ts'
import { createBranchSyncs, type BranchSyncs } from '#backend/sync/engine/branch-sync-service.ts'
import type { BranchSyncParts } from '#backend/sync/engine/sync-parts.ts'
import type { GitEngines } from '#backend/tools/git/git-services.ts'
import type { ServiceContext } from '../services.ts'

/** What brings branches up to date, one working copy at a time. */
export function createBranchSyncServices(
  { logger, onShutdown }: ServiceContext,
  parts: Omit<BranchSyncParts, 'logger'>,
): BranchSyncs {
  const branchSyncs = createBranchSyncs({ ...parts, logger: logger.child('branch-sync') })
  onShutdown(() => branchSyncs.dispose())
  return branchSyncs
}

/** The same for a batch, which looks at no result: it applies each at once, and pushes by itself. */
export const createBatchSyncEngine =
  (branchSyncs: BranchSyncs) =>
  (path: string): BranchSyncEngine => {
    const service = branchSyncs.open(path)
    return {
      status: (branch) => service.status(branch),
      detect: (target, branch) => service.detect(target, branch).catch(() => undefined),
      async update({ branch, operation: type, onto }) {
        const { applied, conflicted, status, errors } = await service.run({
          type,
          onto,
          branch,
          autoApply: true,
          pushAfterUpdate: false,
          caller: unattendedCaller,
        })
        if (conflicted) return 'conflict'
        if (!applied && status !== 'up-to-date')
          throw new Error(errors[0]?.message ?? `'${branch}' could not be updated.`)
        return 'updated'
      },
      rollback: (branch) => service.rollback(branch),
    }
  }

/** The same for an agent: nobody is there to unlock a key. */
export const createSyncServiceForTools =
  (branchSyncs: BranchSyncs): GitEngines['createSyncService'] =>
  (path) => {
    const service = branchSyncs.open(path)
    return { ...service, run: (request) => service.run({ ...request, caller: unattendedCaller }) }
  }
