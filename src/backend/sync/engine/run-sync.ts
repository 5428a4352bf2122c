/*
 * Runs one update of a branch and reports how it ended. It clears a leftover scratch worktree,
 * pins the target to a commit, has `syncBranch` build the result in isolation under the review
 * ref, and records the state. The result is then either left for review or applied. Conflicts,
 * cancellation and errors on the way come back as a `SyncRunResult` and not as an exception. The
 * caller must hold the branch's lock, because the clearing relies on it.
 */
import { existsSync } from 'node:fs'
import { isCancellation, throwIfCancelled } from '#common/async/cancellation.ts'
import type { SyncOperation, SyncPush, SyncResolution, SyncRunSummary } from '#common/git/branch-sync.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { shortRefName } from '#backend/git/records/ref-names.ts'
import { toGitCommandError } from '#backend/repos/errors/to-git-command-error.ts'
import { isPushedToUpstream } from '#backend/repos/network/push.ts'
import type { GitCaller } from '#backend/repos/signing/signing-guard.ts'
import { applyPrepared } from './apply-sync.ts'
import type { ConflictHandler } from './conflict-rounds.ts'
import { countCommits, resolveTarget, updateRefGuarded } from './git-port.ts'
import { createIsolation } from './isolation.ts'
import type { SyncResult } from './publish.ts'
import { removeSyncWorktree, scratchPathOf } from './scratch-worktree.ts'
import { shortSha, syncRefusal } from './sync-error.ts'
import type { BranchPlace, BranchSyncParts } from './sync-parts.ts'
import { writeSyncReview } from './sync-review.ts'
import { backupRefOf, readSyncState, reviewRefOf, type SyncState } from './sync-state.ts'
import { syncBranch, type SyncBranchResult } from './sync-branch.ts'
import { resolveSyncTarget } from './sync-target.ts'
import { UndoManifestStore } from './undo-manifests.ts'

export interface SyncRunParams {
  type: SyncOperation
  /** Empty for the branch's own target. */
  onto: string
  /** The one that is checked out by default. */
  branch?: string
  /** Moves the branch at once, unless a model decided something that needs a review. */
  autoApply: boolean
  /**
   * Makes the preparation capture a push lease, and is stored in the state along with it.
   */
  pushAfterUpdate: boolean
  /** A model may decide conflicts, if one is set up. */
  ai: boolean
  /** What the person says of how to decide them. */
  guidance?: string
  /** For whom a commit that must be signed may ask for a passphrase. */
  caller: GitCaller
}

/**
 * `application` means that a result exists but couldn't be applied; `resolution` entries come from
 * conflicts, and `preparation` covers whatever else stopped the run.
 */
export interface SyncRunError {
  phase: 'preparation' | 'resolution' | 'application'
  file?: string
  code?: string
  message: string
}

export interface SyncRunResult extends SyncPush {
  /** `synced`: the branch holds the result. */
  status: 'prepared' | 'synced' | 'up-to-date' | 'failed' | 'stopped'
  /**
   * True only together with `synced`. A branch that was up to date already leaves it false.
   */
  applied: boolean
  operation: SyncOperation
  onto: string
  /**
   * Both hold commit ids and not ref names: the tip before the update and the tip of the result.
   */
  refs: { backup?: string; resolved?: string }
  /**
   * The file counts are taken from `resolutions`. A run that ends in conflicts passes none, so it
   * has 0 here and names its files in `errors`.
   */
  summary: { confidence: number; conflictedFiles: number; resolvedFiles: number; durationMs: number }
  resolutions: SyncResolution[]
  errors: SyncRunError[]
  /** The commit whose replay ran into conflicts. */
  stoppedAt?: string
  conflicted?: true
  /** What to do next. */
  hint?: string
  runSummary?: SyncRunSummary
  resultSha?: string
}

/** Under the branch's lock: prepares the branch's update, and applies it only as `autoApply` says. */
export async function runSync(
  parts: BranchSyncParts,
  place: BranchPlace,
  params: SyncRunParams,
  signal: AbortSignal,
): Promise<SyncRunResult> {
  const startedAt = Date.now()
  const { type: operation } = params
  const { branch, emitProgress } = place
  // Read by `finish` when it is called: a failure before the target is resolved reports what was
  // asked for, a later outcome the resolved target.
  let onto = params.onto
  // Fills in the defaults, which `outcome` then overrides because it is spread last. `resolutions`
  // is taken out first so that it can be counted, and an undefined one becomes an empty list.
  // Three resolutions of which one is `skipped` give 3 conflicted and 2 resolved files.
  const finish = (
    { resolutions = [], ...outcome }: Pick<SyncRunResult, 'status'> & Partial<SyncRunResult>,
    confidence = 100,
  ): SyncRunResult => ({
    applied: false,
    operation,
    onto,
    refs: {},
    summary: {
      confidence,
      conflictedFiles: resolutions.length,
      resolvedFiles: resolutions.filter(({ method }) => method !== 'skipped').length,
      durationMs: Date.now() - startedAt,
    },
    resolutions,
    errors: [],
    ...outcome,
  })
  const fail = (errors: SyncRunError[], more: Partial<SyncRunResult> = {}) =>
    finish({ status: 'failed', errors, ...more }, 0)

  try {
    // Has to come before `syncBranch`, which would find the scratch path occupied otherwise.
    await removeLeftover(place)
    const target = await resolveRunTarget(parts, place, params.onto, signal)
    onto = target
    // From here on the run works with this commit, so a target ref that moves meanwhile can't
    // change what the branch is rebased onto or measured against.
    const targetSha = await resolveTarget(place.port, target, { signal })
    let stoppedAt: string | undefined
    const resolver = params.ai && parts.conflictResolver.isAvailable() ? parts.conflictResolver : undefined
    const resolving = resolver?.start({
      worktreePath: scratchPathOf(place.scratchRoot, branch),
      guidance: params.guidance,
      emitProgress,
      signal,
    })
    // Without a usable model, the first round of conflicts ends the run.
    const handler = resolving?.handler ?? leaveConflicts(place)
    const repository = parts.lib.forRepo(place.repoPath)
    const prepare = () =>
      syncBranch(place.port, branch, {
        operation,
        target: targetSha,
        targetName: shortRefName(target),
        targetRef: target,
        isolation: createIsolation({ publishTo: reviewRefOf, worktreeDir: place.scratchRoot }),
        handler: {
          // Wraps the chosen handler to note the commit of each round. Later rounds overwrite
          // earlier ones, so after a run that ends in conflicts this is the commit it stopped at.
          handleConflicts(round) {
            const { currentCommit } = round
            stoppedAt = currentCommit?.sha
            emitProgress({ type: 'conflict-stop', ...(currentCommit && { commit: currentCommit }) })
            return handler.handleConflicts(round)
          },
        },
        emit: () => {},
        signal,
        squashMode: 'squash',
      })
    const result = await parts.signing.withSigningGuard(repository, operation, params.caller, prepare, signal)
    // Returns before anything is recorded, so the state and backup of an earlier update stay as
    // they are.
    if (result.status === 'up-to-date') return finish({ status: 'up-to-date' })
    if (result.status === 'conflicted')
      return fail(describeConflicts(place, onto, result), { conflicted: true, stoppedAt })
    const review = await resolving?.review(place.port, place.repoPath, result.newSha ?? '')
    // A stop that came during the review ends the run here, before the review and the state are
    // written.
    throwIfCancelled(signal)

    const { resolutions, confidence, summary: runSummary, conflictedFiles = 0 } = review ?? {}
    // `ai` tells that a model was at hand for this run, even if there were no conflicts to decide.
    const conflicts = { ai: resolving !== undefined, conflictedFiles }
    if (resolutions?.length && result.newSha)
      await writeSyncReview(place.stateFolder, branch, result.newSha, { resolutions, summary: runSummary })
    const state = await recordPrepared(parts, place, params, { target, targetSha, result, conflicts })
    const { previousSha, newSha } = state.result
    const prepared = {
      refs: { backup: previousSha, resolved: newSha },
      resultSha: newSha,
      pushAfterUpdate: state.pushAfterUpdate,
      pushOutcome: state.pushOutcome,
      pushError: state.pushError,
      resolutions,
      runSummary,
    }
    // `autoApply` alone isn't enough: a single entry in `needsReview` keeps the result prepared.
    // Without a run summary there is nothing to hold it back.
    if (!params.autoApply || runSummary?.needsReview.length)
      return finish(
        { status: 'prepared', ...prepared, hint: 'Review the result, then run sync_apply or sync_abort.' },
        confidence,
      )
    // Awaited here so that the `finally` below runs only after the branch was moved. A rejection
    // is handled in the second callback and doesn't reach the outer `catch`, which would report
    // the run as failed and leave out the prepared commits.
    return await applyPrepared(parts, place, { isNew: true }).then(
      () => finish({ status: 'synced', applied: true, ...prepared }, confidence),
      // The result is there all the same.
      (err: unknown) =>
        finish(
          { status: 'prepared', ...prepared, errors: [{ phase: 'application', message: errorMessage(err) }] },
          confidence,
        ),
    )
  } catch (err) {
    // The signal is checked too, because an abort can surface as an ordinary error from whatever
    // it interrupted.
    if (isCancellation(err) || signal.aborted)
      return finish({ status: 'stopped', errors: [{ phase: 'preparation', message: 'The update was stopped.' }] })
    const { message, code } = toGitCommandError(err, place.repoPath, parts.lib.untrustedLocations)
    parts.logger.warn('branch sync failed', { branch, operation, err })
    return fail([{ phase: 'preparation', code, message }])
  } finally {
    // Also runs after the early returns above, so listeners get the closing event for up-to-date,
    // failed and stopped runs too.
    parts.lib.close(scratchPathOf(place.scratchRoot, branch))
    emitProgress({ type: 'operation-complete' })
  }
}

/** We hold the branch's lock, so whoever made it is dead. */
async function removeLeftover({ port, branch, scratchRoot }: BranchPlace): Promise<void> {
  const path = scratchPathOf(scratchRoot, branch)
  // The root is passed along because the removal refuses any path that isn't a direct child of it.
  if (existsSync(path)) await removeSyncWorktree(port, path, { worktreeDir: scratchRoot })
}

async function resolveRunTarget(
  parts: BranchSyncParts,
  { repoPath, branch, port }: BranchPlace,
  requested: string,
  signal: AbortSignal,
): Promise<string> {
  // With nothing found, an empty request is refused, since there is no name to fall back on. A
  // named target only has to resolve to a commit, and is then returned just as it was given.
  const target = await resolveSyncTarget(parts.lib.forRepo(repoPath), requested, branch, requested !== '')
  if (target) return target
  if (!requested) throw syncRefusal(`'${branch}' has no target to be updated from. Name one.`)
  // One that the branch is level with is no base to measure against, but still one to be up to date with.
  await resolveTarget(port, requested, { signal }).catch((err: unknown) => {
    // Passed on unchanged, so that a stopped run isn't reported as an unknown name.
    if (isCancellation(err)) throw err
    throw syncRefusal(`There is no branch or commit named '${requested}'.`)
  })
  return requested
}

/** Without a model, the run ends with its files named, and the branch stays as it was. */
const leaveConflicts = ({ emitProgress }: BranchPlace): ConflictHandler => ({
  // Reports each file to the listeners and then declines, with the same reason for all of them.
  async handleConflicts({ files }) {
    for (const file of files) emitProgress({ type: 'resolution-start', file })
    const unresolved = files.map((path) => ({ path, reason: 'Both branches changed it.' }))
    return { resolved: false, reason: 'conflicts', unresolved }
  },
})

function describeConflicts(
  { branch }: BranchPlace,
  target: string,
  { unresolved = [] }: SyncBranchResult,
): SyncRunError[] {
  // The list starts with a summary and goes on with one entry per file, so 3 conflicting files
  // give 4 errors, the first of which begins "3 files conflict".
  const files = unresolved.length === 1 ? '1 file conflicts' : `${unresolved.length} files conflict`
  return [
    { phase: 'resolution', message: `${files} with ${target}, so '${branch}' was left as it was.` },
    ...unresolved.map(({ path, reason: message, code }): SyncRunError => ({
      phase: 'resolution',
      file: path,
      code,
      message,
    })),
  ]
}

async function recordPrepared(
  parts: BranchSyncParts,
  place: BranchPlace,
  { type: operation, pushAfterUpdate }: SyncRunParams,
  run: { target: string; targetSha: string; result: SyncResult; conflicts: Pick<SyncState, 'ai' | 'conflictedFiles'> },
): Promise<SyncState> {
  const { target, targetSha, result, conflicts } = run
  const { branch, port, stateFolder } = place
  const { previousSha = '', newSha = '', publishedTo = '' } = result
  // Read before the new state overwrites it, because the undo information and rebased tips of the
  // earlier update are carried over from it.
  const earlier = await readSyncState(stateFolder, branch)
  // All of this needs the branch at its old tip, so it is done before anything is applied. The
  // state is written only if every step succeeds, which means that a recorded update has its
  // backup ref.
  const [push, counts, rebasedTips] = await Promise.all([
    pushAfterUpdate ? captureLease(parts, place, operation, previousSha, newSha) : undefined,
    operation === 'rebase' ? countLost(place, targetSha, previousSha, newSha) : { droppedCommits: 0, mergeCommits: 0 },
    earlier && findRebasedTips(place, earlier, previousSha),
    updateRefGuarded(port, backupRefOf(branch), previousSha, {}),
  ])
  // An earlier update that was applied has a manifest of its own, and that one is named. One that
  // was only prepared passes on what it had superseded. If m1 belongs to an applied update and two
  // preparations follow, both name m1.
  const supersededUndoManifestId = earlier?.undoManifestId ?? earlier?.supersededUndoManifestId
  // The spread of `push` comes after the default outcome and overrides it; a ready lease brings
  // only `pushTarget`, so `not-requested` stays. `replaced` is the earlier update if that was
  // applied, and otherwise whatever the earlier one had replaced. It never nests deeper than one
  // level.
  const state: SyncState = {
    version: 1,
    applied: false,
    originalTip: previousSha,
    ...(rebasedTips && { rebasedTips }),
    target,
    targetSha,
    operation,
    pushAfterUpdate,
    pushOutcome: 'not-requested',
    ...push,
    ...(supersededUndoManifestId && { supersededUndoManifestId }),
    replaced: earlier?.applied ? withoutReplaced(earlier) : earlier?.replaced,
    ...conflicts,
    ...counts,
    result: { branch, status: 'synced', previousSha, newSha, publishedTo },
  }
  // Written before the older manifest is deleted. In the other order, a failed write would leave
  // the earlier state naming a manifest that is gone.
  await place.writeState(state)
  parts.logger.info(`run: branch=${branch} prepared newSha=${shortSha(newSha)}`)
  // Only the latest of the replaced manifests is still named.
  if (earlier?.undoManifestId && earlier.supersededUndoManifestId)
    await new UndoManifestStore(port).delete(earlier.supersededUndoManifestId).catch(() => {})
  return state
}

/** The way back from what it had replaced in its turn is gone. */
const withoutReplaced = ({ replaced: _, supersededUndoManifestId: _gone, ...state }: SyncState) => state

/**
 * The newest tips are kept: with 21 of them, the oldest is dropped.
 */
const mostRebasedTips = 20

/** Only while the branch goes on from there: whoever took a rebase back may have dropped commits on purpose. */
async function findRebasedTips({ port }: BranchPlace, earlier: SyncState, tip: string): Promise<string[] | undefined> {
  const { applied, operation, originalTip, rebasedTips = [], result } = earlier
  // Only a rebase that was applied adds its starting tip. Earlier tips [a] and an applied rebase
  // that started from b give [a, b], while a preparation that was never applied passes on just
  // [a].
  const tips = applied && operation === 'rebase' ? [...rebasedTips, originalTip] : rebasedTips
  // After an applied update the current tip must contain its result, otherwise the tip that the
  // update started from. With no tips to carry, git isn't asked.
  const goesOn = tips.length > 0 && (await port.mergeBaseIsAncestor(applied ? result.newSha : originalTip, tip))
  return goesOn ? tips.slice(-mostRebasedTips) : undefined
}

/** Taken before the branch moves, so that a later push replaces only what was there now. */
async function captureLease(
  { lib, git }: BranchSyncParts,
  { repoPath, branch }: BranchPlace,
  mode: SyncOperation,
  expectedLocalSha: string,
  resultSha: string,
): Promise<Pick<SyncState, 'pushOutcome' | 'pushError' | 'pushTarget'>> {
  // A branch that was started from `origin/main` may track it, and must not replace it.
  if (!(await isPushedToUpstream(lib.forRepo(repoPath), branch)))
    return { pushOutcome: 'no-upstream', pushError: 'No existing published upstream branch.' }
  const answer = await git.prepareSyncPushLease(repoPath, { branch, expectedLocalSha, mode, resultSha })
  // A lease that can't be had doesn't fail the preparation. Its outcome and error are stored with
  // the state instead.
  return answer.outcome === 'ready'
    ? { pushTarget: answer.lease }
    : { pushOutcome: answer.outcome, pushError: answer.error }
}

/** What a rebase left out, and the merges that it flattened. */
async function countLost({ port }: BranchPlace, target: string, previousSha: string, newSha: string) {
  // Merges are counted apart, because a rebase flattens them and they would otherwise look like
  // dropped commits.
  const [own, replayed, mergeCommits] = await Promise.all([
    countCommits(port, ['--no-merges', `${target}..${previousSha}`]),
    countCommits(port, ['--no-merges', `${target}..${newSha}`]),
    countCommits(port, ['--merges', `${target}..${previousSha}`]),
  ])
  // With 5 commits of its own before and 3 after, the branch lost 2. The lower bound of 0 covers a
  // result that has more commits than the branch had.
  return { droppedCommits: Math.max(0, own - replayed), mergeCommits }
}
