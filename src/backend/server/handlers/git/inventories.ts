/*
 * Two factories build request handlers for worktree and branch inventories and for updates of many
 * branches at once. Each entry pairs argument schemas, listed in the order of the parameters, with
 * the service method that does the work, so that arguments are described here and behaviour stays
 * in the services. `satisfies` compares the result with the handler set without widening its type.
 */
import { isAbsolute } from 'node:path'
import { z } from 'zod'
import { isFullSha } from '#common/git/revisions.ts'
import { agreedLoss } from '#backend/repos/worktrees/agreed-loss.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, optionalText } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

const flag = z.boolean().optional()
const ids = z.array(id)
/**
 * The platform's own rule decides, so `a/b` and `./a` are refused on every system. Nothing is
 * normalised: `/a/../b` passes as it stands.
 */
const absolutePath = id.refine((path) => isAbsolute(path), 'It is not an absolute path')
/**
 * `optional` comes after the refinement, so a value that is left out skips the check.
 */
const expected = id.refine(isFullSha, 'It is not a full commit id').optional()

/**
 * Methods passed by name arrive without their receiver and so can't count on `this`; the arrow
 * functions call theirs on `worktrees`.
 */
export const createInventoryHandlers = ({
  worktreeInventory: worktrees,
  branchInventory: branches,
}: Pick<BackendServices, 'worktreeInventory' | 'branchInventory'>) =>
  ({
    inspectWorktreeDeletion: checked([id, id, absolutePath, optionalText], worktrees.inspectWorktreeDeletion),
    reclaimWorktrees: checked(
      [
        z.array(z.object({ repoId: id, worktreePath: absolutePath })),
        optional(z.object({ force: flag, agreed: z.record(id, agreedLoss).optional(), deleteBranches: flag })),
      ],
      (targets, options) => worktrees.reclaimWorktrees(targets, options),
    ),
    listWorktreeInventory: checked([optional(z.object({ forceRefresh: flag }))], (options) =>
      worktrees.listWorktreeInventory(options),
    ),
    inspectWorktreeInventory: checked([ids], (worktreeIds) => worktrees.inspectWorktreeInventory(worktreeIds)),
    listBranchInventory: checked([id, optional(z.object({ pullRequests: flag }))], branches.listBranchInventory),
    checkBranchConflicts: checked([id, id], branches.checkBranchConflicts),
    checkBranchLanded: checked([id, id], branches.checkBranchLanded),
    deleteLocalBranch: checked(
      [id, id, optional(z.object({ force: flag, requireLanded: flag, expected, unlessLost: flag }))],
      branches.deleteLocalBranch,
    ),
    deleteRemoteBranch: checked([id, id, id, optional(z.object({ expected }))], branches.deleteRemoteBranch),
  }) satisfies HandlerSet<'git'>

/**
 * Planning and running share this schema, so both take the same options. An `operation` that is
 * left out stays undefined, as no default is set here.
 */
const batchOptions = optional(
  z.object({
    operation: z.enum(['rebase', 'merge']).optional(),
    push: flag,
    publish: flag,
    pushTargets: z.record(id, z.object({ remote: id, branch: id })).optional(),
  }),
)

export const createBatchUpdateHandlers = ({ batchUpdates }: Pick<BackendServices, 'batchUpdates'>) =>
  ({
    planBatchUpdate: checked([id, ids, batchOptions], batchUpdates.planBatchUpdate),
    runBatchUpdate: checked([id, ids, batchOptions], batchUpdates.runBatchUpdate),
    getLatestBatchUpdateRun: checked([id], batchUpdates.getLatestBatchUpdateRun),
    pushBatchItem: checked([id, id], batchUpdates.pushItem),
    rollbackBatchItem: checked([id, id], batchUpdates.rollbackItem),
    dismissBatchUpdateRun: checked([id], batchUpdates.dismissRun),
  }) satisfies HandlerSet<'sync'>
