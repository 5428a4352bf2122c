/*
 * Exposes the sync operations of a branch as request handlers over the `branchSyncs` service. Each
 * handler pairs a list of argument checks with a function that opens the sync object for the path,
 * its first argument, and calls one method on it. Nothing is kept here between requests, so the
 * path has to come with every call. The answers of `status` and `run` are converted before they
 * leave; the other handlers add no conversion.
 */
import { z } from 'zod'
import type { SyncRunRequest } from '#common/git/branch-sync.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, optionalText } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'
import { validateSyncRunParams } from '../request-checks.ts'
import { currentCaller } from './current-caller.ts'
import { toSyncRunResult, toSyncStatus } from './sync-answers.ts'

/**
 * `z.custom` without a predicate accepts any value, so `validateSyncRunParams` is the real check
 * here. Fields left undefined pass through and get their defaults in `run`: a rebase, without AI
 * and without a push.
 */
const runParams = z.custom<SyncRunRequest>().transform((params) => {
  // A truthy result is the reason for the refusal. Zod does not collect an error thrown in a
  // transform as an issue, so the coded error leaves the parse unchanged.
  const refusal = validateSyncRunParams(params)
  if (refusal) throw invalidRequest(refusal)
  return params
})

const flag = optional(z.boolean())
const operation = optional(z.enum(['rebase', 'merge']))

/** Requests for bringing one branch up to date, from the sync panel and the dialog of a task. */
export const createBranchSyncHandlers = ({ branchSyncs }: Pick<BackendServices, 'branchSyncs'>) =>
  ({
    detect: checked([id, optionalText, operation], (path, target, type) =>
      branchSyncs.open(path).detect(target, undefined, type),
    ),
    landed: checked([id, optionalText], (path, target) => branchSyncs.open(path).landed(target)),
    landedOnTarget: checked([id, optionalText], (path, target) => branchSyncs.open(path).landedOnTarget(target)),
    incoming: checked([id, optionalText], (path, target) => branchSyncs.open(path).landedOnTarget(target)),
    conflictPreview: checked([id, optionalText, operation], (path, target, type) =>
      branchSyncs.open(path).conflictPreview(target, type),
    ),
    status: checked([id, optionalText], async (path, branch) =>
      toSyncStatus(await branchSyncs.open(path).status(branch)),
    ),
    review: checked([id, optionalText], (path, branch) => branchSyncs.open(path).review(branch)),
    run: checked([id, runParams], async (path, { type = 'rebase', target, ai = false, push = false }) =>
      toSyncRunResult(
        await branchSyncs
          .open(path)
          .run({ type, onto: target, pushAfterUpdate: push, ai, autoApply: false, caller: currentCaller() }),
      ),
    ),
    stop: checked([id], (path) => branchSyncs.open(path).stop()),
    apply: checked([id, optionalText, optionalText, flag], async (path, branch, resultSha, pushAfterUpdate) => {
      // Awaited but not returned, so the request reports failure by rejecting and otherwise
      // answers with no value.
      await branchSyncs.open(path).apply(branch, resultSha, pushAfterUpdate)
    }),
    undoApply: checked([id, optionalText, optionalText], (path, branch, resultSha) =>
      branchSyncs.open(path).undoApply(branch, resultSha),
    ),
    rollback: checked([id, optionalText], (path, branch) => branchSyncs.open(path).rollback(branch)),
    abort: checked([id, optionalText], (path, branch) => branchSyncs.open(path).abort(branch)),
  }) satisfies HandlerSet<'sync'>
