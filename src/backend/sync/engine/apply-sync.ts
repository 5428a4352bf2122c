/*
 * Brings a prepared sync to its end in two steps that are linked by the stored state.
 * `applyPrepared` checks that result and target are still the expected ones, moves the branch and
 * marks the state as applied. `pushAfterSyncApply` reads that mark, so it pushes nothing for a
 * sync that wasn't applied, and stores how the push went. The first throws when it refuses, while
 * the second answers a failed push as an outcome.
 */
import type { SyncPush } from '#common/git/branch-sync.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { hasGitErrorCode } from '#backend/repos/errors/git-command-error.ts'
import { resolveTarget } from './git-port.ts'
import { finishInterrupted } from './interrupted-sync.ts'
import { applyPublishedSync } from './publish.ts'
import { shortSha, SyncError, syncRefusal, toActionableSyncError } from './sync-error.ts'
import { openCheckout, type BranchPlace, type BranchSyncParts } from './sync-parts.ts'
import { readSyncState, type SyncPushOutcome, type SyncState } from './sync-state.ts'

/**
 * A field that is left out isn't compared: without `resultSha` and `pushAfterUpdate`, whatever
 * result is stored gets applied.
 */
interface ExpectedResult {
  resultSha?: string
  pushAfterUpdate?: boolean
  /**
   * The update was prepared a moment ago. Its target may have got more commits since, by a fetch for another worktree.
   */
  isNew?: boolean
}

/** Under the branch's lock: moves the branch to its prepared result, if that is still what was looked at. */
export async function applyPrepared(
  parts: BranchSyncParts,
  place: BranchPlace,
  { resultSha, pushAfterUpdate, isNew = false }: ExpectedResult,
): Promise<SyncState> {
  const { branch, port } = place
  // Has to come first, because the checks below go by the state that it answers.
  const { state } = await finishInterrupted(parts, place)
  // With a `resultSha` given, a missing state counts as another result too, so that caller reads
  // 'changed' and not 'run sync first'.
  const isOther =
    (resultSha !== undefined && resultSha !== state?.result.newSha) ||
    (pushAfterUpdate !== undefined && pushAfterUpdate !== (state?.pushAfterUpdate ?? false))
  if (isOther) throw syncRefusal('The prepared sync result changed. Review the latest result before applying.')
  if (!state) throw syncRefusal(`No prepared sync result found for branch '${branch}'; run sync first`)
  const { result, target, targetSha } = state
  // A branch that has the result was found to be applied above.
  if (state.applied) throw syncRefusal(`Sync for branch '${branch}' was already applied; run sync_rollback to undo it.`)
  // A target that can't be resolved becomes `undefined`. That differs from a recorded `targetSha`
  // and is refused, even for a new update, since `hasGrown` needs both shas.
  const currentTarget = target === undefined ? undefined : await resolveTarget(port, target).catch(() => undefined)
  const hasGrown = async () => targetSha && currentTarget && port.mergeBaseIsAncestor(targetSha, currentTarget)
  // If the target was at T1 and is now at T2, only a new update goes on, and only when T1 is an
  // ancestor of T2. A target whose history was rewritten is refused.
  if (currentTarget !== targetSha && !(isNew && (await hasGrown())))
    throw syncRefusal('The sync target changed after preparation. Run the sync again before applying.')

  parts.logger.info(`apply: branch=${branch} newSha=${shortSha(result.newSha)}`)
  const checkout = await openCheckout(parts, place)
  try {
    const { undoManifestId } = await applyPublishedSync(checkout.port, result)
    const applied = { ...state, applied: true, undoManifestId }
    await place.writeState(applied)
    parts.logger.info('apply: done')
    return applied
  } catch (err) {
    if (!(err instanceof SyncError)) throw err
    // The branch did move.
    if (err.code === 'UNDO_MANIFEST_NOT_SAVED') await place.writeState({ ...state, applied: true }).catch(() => {})
    throw toActionableSyncError(err, branch, 'sync_apply')
  } finally {
    // Announced after a failure as well, since the branch may have moved even then.
    checkout.announceChanged()
  }
}

/** After the lock is released, and never a failure of the apply: the outcome is answered, and stored for the pages. */
export async function pushAfterSyncApply({ lib, git, logger }: BranchSyncParts, place: BranchPlace): Promise<SyncPush> {
  const { branch, repoPath, stateFolder } = place
  const state = await readSyncState(stateFolder, branch)
  // Once an outcome is stored it is no longer `not-requested`, so a second call answers that
  // outcome and doesn't push again.
  if (!state?.applied || !state.pushAfterUpdate || state.pushOutcome !== 'not-requested' || !state.pushTarget)
    return { pushOutcome: state?.pushOutcome, pushError: state?.pushError }
  const { pushTarget, result, operation } = state

  let outcome: SyncPushOutcome = 'pushed'
  let pushError: string | undefined
  try {
    // A branch that went on has commits that are no part of the result. This ends as
    // `push-rejected`, with the message as its error.
    if ((await place.readTip()) !== result.newSha)
      throw new Error('The branch moved after the sync result was applied.')
    const upstream = (await lib.forRepo(repoPath).branches.getBranch(branch, { force: true }))?.upstream
    const { remote, remoteBranch } = pushTarget
    if (
      !upstream ||
      upstream.local ||
      upstream.name !== `${remote}/${remoteBranch}` ||
      upstream.remote !== remote ||
      upstream.remoteBranch !== remoteBranch
    ) {
      // Set before the throw, because the catch below tells this case from a failed push by it.
      outcome = 'remote-changed'
      throw new Error('The published upstream changed after the sync was prepared.')
    }
    const lease = { ...pushTarget, localSha: result.newSha }
    // Only a rebase is forced, as it replaces commits that may be published already. The lease
    // goes along either way.
    await git.push(repoPath, { branch, force: operation === 'rebase', lease })
  } catch (err) {
    const isOverridden = outcome === 'remote-changed' || hasGitErrorCode(err, 'PUSH_LEASE_REJECTED')
    outcome = isOverridden ? 'remote-changed' : 'push-rejected'
    pushError = errorMessage(err)
  }

  const pushed = { pushOutcome: outcome, pushError }
  try {
    // Read again, because another sync may have stored its state during the push, and this outcome
    // must not end up on that one.
    const latest = await readSyncState(stateFolder, branch)
    if (!latest?.applied || latest.result.newSha !== result.newSha) return pushed
    await place.writeState({ ...latest, ...pushed })
    place.announceStatus()
  } catch (err) {
    // The push is over by now, so trouble with storing its outcome is only logged, and the caller
    // still gets the outcome.
    logger.warn(`Recording after-update push outcome failed: ${errorMessage(err)}`)
  }
  return pushed
}
