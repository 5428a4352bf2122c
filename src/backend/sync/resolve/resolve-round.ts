/*
 * Takes one stop of a merge or rebase from its conflicting files to a staged result and a record
 * of it. The state of the stop is read first, then every file is decided, and a single error or
 * skipped file ends the round before the index is touched. Otherwise the checks run over the
 * decided texts, the resolutions go into the index, and their findings become hints in the stored
 * record. The test for an emptied commit has to come last, because it looks at what was staged.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import type { SyncProgressEvent, SyncResolution } from '#common/git/branch-sync.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import type { ConflictAnswer, ConflictRound, UnresolvedPath } from '../engine/conflict-rounds.ts'
import { checkFileBracketBalance, findUnbalancedChunks } from './checks/brackets.ts'
import { runDetectionPass, type DetectionOptions } from './checks/detection-pass.ts'
import { findNeighbors } from './checks/neighbors.ts'
import { applyResolutionsToIndex } from './conflicts/apply-resolutions.ts'
import {
  ConflictResolutionError,
  type ConflictContext,
  type ConflictGitPort,
  type FileConflict,
  type FileResolution,
  type Finding,
  type ResolutionFailure,
} from './conflicts/conflict.ts'
import { decideFiles } from './decide-files.ts'
import type { ResolutionBudget } from './fix/budget.ts'
import { listUnmergedEntries } from './model/git-reads.ts'
import { conflictVersions, type RoundRecord } from './review/file-versions.ts'
import { reviewFixedHunks, reviewHunks } from './review/review-hunks.ts'
import type { ResolutionOutput } from './review/run-summary.ts'

/**
 * The detection pass takes its options from this same object, so the parts serve both the round
 * and its checks.
 */
export interface RoundParts extends DetectionOptions {
  /** The worktree that has stopped. */
  repository: Pick<RepositoryHandle, 'commits' | 'revision' | 'status'>
  budget: ResolutionBudget
  userGuidance: string | undefined
  emitProgress: (event: SyncProgressEvent) => void
}

/**
 * The answer tells the engine whether it can go on, the output is for the summary of the run, and
 * the record is kept to find the resulting commits later.
 */
export interface RoundOutcome {
  answer: ConflictAnswer
  output: ResolutionOutput
  record: RoundRecord
}

/** Decides every path of one stop. Nothing is written unless all of them are decided. */
export async function resolveRound(round: ConflictRound, parts: RoundParts): Promise<RoundOutcome> {
  const { files, refs, currentCommit, operation } = round
  const { git, repository, signal } = parts
  // The three reads don't depend on each other, so they run side by side. If one fails, the round
  // fails before any file is decided.
  const [entries, conflictEntries, fileNeighbors] = await Promise.all([
    listUnmergedEntries(git, { signal }),
    repository.status.getConflictingFiles(signal),
    findNeighbors(git, files, signal),
  ])
  const context: ConflictContext = {
    operation,
    refs,
    commitMessage: currentCommit?.message,
    prDescription: undefined,
    userGuidance: parts.userGuidance,
    fileGuidance: [],
    fileNeighbors,
  }
  // Read ahead of the decisions, which get the versions too. Without refs the spread adds nothing,
  // and the sides without a commit stay out.
  const versions = await conflictVersions(repository, conflictEntries, { operation, ...refs }, signal)
  const decisions = await decideFiles(files, context, { ...parts, entries, conflictEntries, versions })
  const { resolutions, errors, skipped, conflicts } = decisions
  if (errors.length > 0 || skipped.length > 0) {
    const unresolved = [...errors.map(toUnresolved), ...skipped.map(({ filePath: path, reason }) => ({ path, reason }))]
    // The record has no head and no resolutions, so the later search for result commits passes
    // over it. The files that were decided still appear in the output.
    return {
      answer: { resolved: false, reason: 'conflicts', unresolved },
      output: { resolutions, errors, skipped },
      record: { resolutions: [] },
    }
  }

  // Both errors and skipped are empty at this point, since the round would have returned above
  // otherwise.
  const detection = await runDetectionPass(resolutions, context, errors, skipped, [], parts.budget, parts)
  // Brackets are checked after the detection pass, on the same list of resolutions. Mismatches at
  // the chunks are found first and handed to the check of the whole file. A resolution without a
  // known conflict adds no finding.
  const brackets = resolutions.flatMap(({ filePath, content, chunks }) => {
    const conflict = conflicts.get(filePath)
    const mismatches = conflict && findUnbalancedChunks(chunks, conflict)
    return (conflict && checkFileBracketBalance(conflict, content, operation, mismatches!)) ?? []
  })
  // The findings must be in the list before the resolutions are converted below, or they would be
  // missing from the review hints.
  detection.findings.push(...brackets)
  await applyResolutionsToIndex(resolutions, { git, signal })
  const stored = resolutions.map((resolution) => ({
    ...toSyncResolution(resolution, conflicts.get(resolution.filePath), detection.findings),
    versions: versions.get(resolution.filePath),
    ...(currentCommit && { commit: { sha: currentCommit.sha } }),
  }))
  // Asked only in a rebase, where a replayed commit can turn out empty, and only after the index
  // has the resolutions.
  const dropped = operation === 'rebase' && !(await hasStagedChanges(git, signal))
  return {
    answer: { resolved: true },
    output: { resolutions, errors, skipped, detection },
    record: { head: refs?.ours, ...(dropped && { dropped }), resolutions: stored },
  }
}

/**
 * Only an error with the code PARSE_FAILED is passed on with a code of its own. Other failures
 * give the engine just their message.
 */
function toUnresolved({ filePath: path, error }: ResolutionFailure): UnresolvedPath {
  const isUnreadable = error instanceof ConflictResolutionError && error.code === 'PARSE_FAILED'
  return { path, reason: error.message, ...(isUnreadable && { code: 'parse-failed' }) }
}

/** A commit of which nothing is left is not replayed. */
const hasStagedChanges = (git: ConflictGitPort, signal: AbortSignal | undefined): Promise<boolean> =>
  git.exec(['diff', '--cached', '--quiet', '--no-ext-diff', 'HEAD', '--'], { signal }).then(
    () => false,
    (err: unknown) => {
      // Git ends with a failure code when --quiet finds a difference, so a rejection means that
      // something is staged. A cancellation rejects as well and must not be taken for that answer.
      if (isCancellation(err)) throw err
      return true
    },
  )

function toSyncResolution(
  resolution: FileResolution,
  conflict: FileConflict | undefined,
  findings: readonly Finding[],
): SyncResolution {
  // Confidence goes from a fraction to a whole percentage: 0.85 is stored as 85.
  const { filePath: file, strategy: method, confidence, description, chunks, edits = [] } = resolution
  const hints = findings.filter(({ location }) => location.file === file).map(({ message }) => message)
  // Once a fix has edited the file, the chunks no longer tell all of its content, so the hunks are
  // worked out from the final text. Without edits the chunks are enough. Hunks are left out when
  // there is no conflict to compare with.
  const hunks =
    conflict && (edits.length > 0 ? reviewFixedHunks(conflict, resolution) : reviewHunks(chunks, conflict.markers))
  return {
    file,
    method,
    confidence: Math.round(confidence * 100),
    reasoning: description,
    ...(hints.length > 0 && { reviewHint: hints.join('\n') }),
    ...(hunks && { hunks }),
  }
}
