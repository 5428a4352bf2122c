import { isCancellation, toError } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { SyncProgressEvent, SyncResolution } from '#common/git/branch-sync.ts'
import type { GitConflictFile } from '#backend/git/parsers/tree-entries.ts'
import type { UnmergedEntry } from '#backend/repos/facade/sync-ports.ts'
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
import { resolveDeleteModify } from './conflicts/delete-modify.ts'
import { readFileConflict } from './conflicts/read-conflict.ts'
import { chooseRenameSurvivor, findRenameConflicts, type RenameConflict } from './conflicts/rename-conflict.ts'
import { settledEntryResolution } from './conflicts/settled-entries.ts'
import type { ResolutionBudget } from './fix/budget.ts'
import { listUnmergedEntries } from './model/git-reads.ts'
import { resolveFileOrFallback } from './resolve-or-fallback.ts'
import { conflictVersions, type RoundRecord } from './review/file-versions.ts'
import { reviewFixedHunks, reviewHunks } from './review/review-hunks.ts'
import type { ResolutionOutput, SkippedFile } from './review/run-summary.ts'

export interface RoundParts extends DetectionOptions {
  /** The worktree that has stopped. */
  repository: Pick<RepositoryHandle, 'commits' | 'revision' | 'status'>
  budget: ResolutionBudget
  userGuidance: string | undefined
  emitProgress: (event: SyncProgressEvent) => void
}

export interface RoundOutcome {
  answer: ConflictAnswer
  output: ResolutionOutput
  record: RoundRecord
}

/** Each file is a conversation of its own, and many endpoints answer few at a time. */
const filesAtOnce = 3
const plainModes = ['100644', '100755', null]
const submoduleMode = '160000'

/** Decides every path of one stop. Nothing is written unless all of them are decided. */
export async function resolveRound(round: ConflictRound, parts: RoundParts): Promise<RoundOutcome> {
  const { files, refs, currentCommit, operation } = round
  const { git, repository, signal } = parts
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
  const decisions = await decideFiles(files, context, { ...parts, entries, conflictEntries })
  const { resolutions, errors, skipped, conflicts } = decisions
  if (errors.length > 0 || skipped.length > 0) {
    const unresolved = [...errors.map(toUnresolved), ...skipped.map(({ filePath: path, reason }) => ({ path, reason }))]
    return {
      answer: { resolved: false, reason: 'conflicts', unresolved },
      output: { resolutions, errors, skipped },
      record: { resolutions: [] },
    }
  }

  const detection = await runDetectionPass(resolutions, context, errors, skipped, [], parts.budget, parts)
  const brackets = resolutions.flatMap(({ filePath, content, chunks }) => {
    const conflict = conflicts.get(filePath)
    const mismatches = conflict && findUnbalancedChunks(chunks, conflict)
    return (conflict && checkFileBracketBalance(conflict, content, operation, mismatches!)) ?? []
  })
  detection.findings.push(...brackets)
  const versions = await conflictVersions(repository, conflictEntries, { operation, ...refs }, signal)
  await applyResolutionsToIndex(resolutions, { git, signal })
  const stored = resolutions.map((resolution) => ({
    ...toSyncResolution(resolution, conflicts.get(resolution.filePath), detection.findings),
    versions: versions.get(resolution.filePath),
    ...(currentCommit && { commit: { sha: currentCommit.sha } }),
  }))
  const dropped = operation === 'rebase' && !(await hasStagedChanges(git, signal))
  return {
    answer: { resolved: true },
    output: { resolutions, errors, skipped, detection },
    record: { head: refs?.ours, ...(dropped && { dropped }), resolutions: stored },
  }
}

function toUnresolved({ filePath: path, error }: ResolutionFailure): UnresolvedPath {
  const isUnreadable = error instanceof ConflictResolutionError && error.code === 'PARSE_FAILED'
  return { path, reason: error.message, ...(isUnreadable && { code: 'parse-failed' }) }
}

/** A commit of which nothing is left is not replayed. */
const hasStagedChanges = (git: ConflictGitPort, signal: AbortSignal | undefined): Promise<boolean> =>
  git.exec(['diff', '--cached', '--quiet', '--no-ext-diff', 'HEAD', '--'], { signal }).then(
    () => false,
    (err: unknown) => {
      if (isCancellation(err)) throw err
      return true
    },
  )

function toSyncResolution(
  resolution: FileResolution,
  conflict: FileConflict | undefined,
  findings: readonly Finding[],
): SyncResolution {
  const { filePath: file, strategy: method, confidence, description, chunks, edits = [] } = resolution
  const hints = findings.filter(({ location }) => location.file === file).map(({ message }) => message)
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

interface DecisionParts extends RoundParts {
  entries: readonly UnmergedEntry[]
  conflictEntries: readonly GitConflictFile[]
}

async function decideFiles(files: readonly string[], context: ConflictContext, parts: DecisionParts) {
  const { entries, conflictEntries, git, emitProgress, signal } = parts
  const resolutions: FileResolution[] = []
  const errors: ResolutionFailure[] = []
  const skipped: SkippedFile[] = []
  const conflicts = new Map<string, FileConflict>()
  const renames = await findRenameConflicts(entries, context, { git, signal })
  const namesOf = ({ basePath, oursPath, theirsPath }: RenameConflict) => [basePath, oursPath, theirsPath]
  const renamed = new Set(renames.flatMap(namesOf))

  const skip = (filePath: string, reason: string) => {
    skipped.push({ filePath, reason })
    return undefined
  }

  async function decideText(path: string, reason: string): Promise<FileResolution | undefined> {
    const { conflict, rawContent } = await readFileConflict(path, { git, signal }, reason)
    // A byte of another encoding would not come back as it was.
    if (/[\0\uFFFD]/.test(rawContent)) return skip(path, 'unmergeable')
    if (conflict) {
      conflicts.set(path, conflict)
      return resolveFileOrFallback(conflict, context, parts, errors)
    }
    const { current, incoming } = conflictEntries.find((entry) => entry.path === path) ?? {}
    // Without markers the file may have but one side's lines.
    return current && current.oid === incoming?.oid
      ? settledEntryResolution(path, { kind: 'mechanical' }, false)
      : skip(path, 'no-markers')
  }

  async function decidePath(path: string): Promise<FileResolution | undefined> {
    const entry = entries.find((candidate) => candidate.path === path)
    if (!entry) return settledEntryResolution(path, { kind: 'mechanical' }, false)
    const { reason, stages } = entry
    const modes = Object.values(stages)
    if (modes.includes(submoduleMode)) return skip(path, 'unmergeable')
    if (reason === 'deleted-by-us' || reason === 'deleted-by-them') {
      const { conflict } = await readFileConflict(path, { git, signal }, reason)
      return resolveDeleteModify(conflict!, context, { git, signal })
    }
    if (reason === 'both-deleted') return settledEntryResolution(path, { kind: 'removed' }, false)
    const isText =
      (reason === 'both-modified' || reason === 'both-added') && modes.every((mode) => plainModes.includes(mode))
    return isText ? decideText(path, reason) : skip(path, 'unmergeable')
  }

  async function decideRename(decided: RenameConflict): Promise<FileResolution | undefined> {
    const {
      path,
      confidence,
      description = 'Both sides renamed the file.',
    } = await chooseRenameSurvivor(decided, context, parts)
    const retiredPaths = namesOf(decided).filter((other) => other !== path)
    const { conflict, rawContent } = await readFileConflict(path, { git, signal }, 'both-modified')
    const settled = { filePath: path, content: '', strategy: 'mechanical', chunks: [] } as const
    // Git writes its markers into both files when their lines collided too.
    if (!conflict) return { ...settled, chunks: [], confidence, description, retiredPaths }
    if (/[\0\uFFFD]/.test(rawContent)) return skip(path, 'unmergeable')
    conflicts.set(path, conflict)
    const resolution = await resolveFileOrFallback(conflict, context, parts, errors)
    return (
      resolution && {
        ...resolution,
        confidence: Math.min(confidence, resolution.confidence),
        description: `${description} ${resolution.description}`,
        retiredPaths,
      }
    )
  }

  async function decide(file: string, work: () => Promise<FileResolution | undefined>): Promise<void> {
    emitProgress({ type: 'resolution-start', file })
    const resolution = await work().catch((err: unknown) => {
      if (isCancellation(err) || signal?.aborted) throw err
      errors.push({ filePath: file, error: toError(err), reason: 'unknown' })
      return undefined
    })
    if (resolution) resolutions.push(resolution)
    const { strategy: method = 'skipped', confidence = 0 } = resolution ?? {}
    emitProgress({ type: 'resolution-complete', file, method, confidence: Math.round(confidence * 100) })
  }

  const single = files.filter((path) => !renamed.has(path)).map((path) => () => decide(path, () => decidePath(path)))
  const work = [...renames.map((rename) => () => decide(rename.basePath, () => decideRename(rename))), ...single]
  const outcomes = await mapSettledWithConcurrency(work, filesAtOnce, (start) => start())
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason
  // As git lists them, whichever was decided first.
  const order = (path: string) => files.indexOf(path)
  resolutions.sort((a, b) => order(a.filePath) - order(b.filePath))
  return { resolutions, errors, skipped, conflicts }
}
