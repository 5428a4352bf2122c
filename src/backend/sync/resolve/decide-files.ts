/*
 * Takes every path of a stop to a resolution, a skip or an error. Renames and files that moved
 * along with a folder are looked up first, since they change how a path is treated. Each remaining
 * path is then sorted by its unmerged entry: settled by git, deleted on one side, text with
 * collided lines, or nothing that can be merged here. The work runs a few files at a time and
 * writes into shared lists, so results arrive in no fixed order and the resolutions are sorted at
 * the end. A failure in one file is recorded and the others go on, while a cancellation ends the
 * whole call.
 */
import { isCancellation, toError } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { SyncProgressEvent } from '#common/git/branch-sync.ts'
import type { GitConflictFile } from '#backend/git/parsers/tree-entries.ts'
import type { UnmergedEntry } from '#backend/repos/facade/sync-ports.ts'
import type { ConflictContext, FileConflict, FileResolution, ResolutionFailure } from './conflicts/conflict.ts'
import { resolveDeleteModify } from './conflicts/delete-modify.ts'
import { readFileConflict } from './conflicts/read-conflict.ts'
import { chooseRenameSurvivor, findRenameConflicts, type RenameConflict } from './conflicts/rename-conflict.ts'
import { findMovedAlong, settledEntryResolution } from './conflicts/settled-entries.ts'
import { resolveFileOrFallback } from './resolve-or-fallback.ts'
import type { TextResolverOptions } from './resolve-text.ts'
import type { ConflictVersions } from './review/file-versions.ts'
import type { SkippedFile } from './review/run-summary.ts'

/** Each file is a conversation of its own, and many endpoints answer few at a time. */
const filesAtOnce = 3
/**
 * Null lets an entry through that lacks a stage, as a file added by both sides has no base.
 * Symbolic links have another mode and are not merged as text.
 */
const plainModes = ['100644', '100755', null]
const submoduleMode = '160000'

/**
 * What of a text would not come back as it was: bytes of another encoding, or of no text at all. A pointer to a large file
 * that is kept elsewhere is text, but half of one and half of another lead nowhere.
 */
const isNoSharedText = (text: string) =>
  /[\0\uFFFD]/.test(text) || text.startsWith('version https://git-lfs.github.com/spec/')

interface DecisionParts extends TextResolverOptions {
  emitProgress: (event: SyncProgressEvent) => void

  entries: readonly UnmergedEntry[]
  conflictEntries: readonly GitConflictFile[]
  versions: ReadonlyMap<string, ConflictVersions>
}

export interface Decisions {
  resolutions: FileResolution[]
  errors: ResolutionFailure[]
  skipped: SkippedFile[]
  /** The conflicts of the files whose lines collided. */
  conflicts: Map<string, FileConflict>
}

/** A decision for each path of a stop, or why there is none. */
export async function decideFiles(
  files: readonly string[],
  context: ConflictContext,
  parts: DecisionParts,
): Promise<Decisions> {
  const { entries, conflictEntries, versions, git, emitProgress, signal } = parts
  const resolutions: FileResolution[] = []
  const errors: ResolutionFailure[] = []
  const skipped: SkippedFile[] = []
  const conflicts = new Map<string, FileConflict>()
  const renames = await findRenameConflicts(entries, context, { git, signal })
  const namesOf = ({ basePath, oursPath, theirsPath }: RenameConflict) => [basePath, oursPath, theirsPath]
  // The three names of a rename are decided together. They are taken out of the single files
  // below, or the same path would be decided twice.
  const renamed = new Set(renames.flatMap(namesOf))
  const movedAlong = await findMovedAlong(entries, context, { git, signal })

  const entryOf = (path: string) => conflictEntries.find((entry) => entry.path === path)
  // Both sides must have the file with an oid that differs from the base's. Without a base, two
  // existing sides count as changed.
  const isChangedByBoth = (path: string) => {
    const { base, current, incoming } = entryOf(path) ?? {}
    return current && incoming && current.oid !== base?.oid && incoming.oid !== base?.oid
  }
  // Answers undefined so that a caller can record the skip and return in one expression.
  const skip = (filePath: string, reason: string) => {
    skipped.push({ filePath, reason })
    return undefined
  }

  async function decideText(path: string, reason: string): Promise<FileResolution | undefined> {
    const { conflict, rawContent } = await readFileConflict(path, { git, signal }, reason)
    // Comes before the conflict is recorded, so a file that can't be merged as text reaches
    // neither `conflicts` nor the model.
    if (isNoSharedText(rawContent)) return skip(path, 'unmergeable')
    if (conflict) {
      conflicts.set(path, conflict)
      return resolveFileOrFallback(conflict, context, parts, errors)
    }
    const { current, incoming } = entryOf(path) ?? {}
    // Where the sides differ, a file without markers may have but one side's lines.
    const isOpen = !current || current.oid !== incoming?.oid
    // With the same oid on both sides the file counts as settled. With different ones, or with no
    // current side, settledEntryResolution answers undefined and the file is skipped for a person
    // to look at.
    return settledEntryResolution(path, { kind: 'mechanical' }, isOpen) ?? skip(path, 'no-markers')
  }

  async function decidePath(path: string): Promise<FileResolution | undefined> {
    const entry = entries.find((candidate) => candidate.path === path)
    // A path without an unmerged entry has nothing left to decide.
    if (!entry) return settledEntryResolution(path, { kind: 'mechanical' }, false)
    const { reason, stages } = entry
    const modes = Object.values(stages)
    // Stands before the tests on the reason, so that a submodule deleted by one side isn't read as
    // a file.
    if (modes.includes(submoduleMode)) return skip(path, 'unmergeable')
    if (reason === 'deleted-by-us' || reason === 'deleted-by-them') {
      const { conflict } = await readFileConflict(path, { git, signal }, reason)
      return resolveDeleteModify(conflict!, context, { git, signal, earlierPath: versions.get(path)?.base?.path })
    }
    if (reason === 'both-deleted') return settledEntryResolution(path, { kind: 'removed' }, false)
    // Where both sides changed the content, the move doesn't settle it, and the path goes on to
    // the text check below.
    if (movedAlong.has(path) && !isChangedByBoth(path))
      return settledEntryResolution(path, { kind: 'mechanical' }, false)
    const isText =
      (reason === 'both-modified' || reason === 'both-added') && modes.every((mode) => plainModes.includes(mode))
    return isText ? decideText(path, reason) : skip(path, 'unmergeable')
  }

  async function decideRename(rename: RenameConflict): Promise<FileResolution | undefined> {
    const choice = await chooseRenameSurvivor(rename, context, parts)
    const { path, confidence, description = 'Both sides renamed the file.' } = choice
    // The old name and the name that lost, which go away once this resolution is applied.
    const retiredPaths = namesOf(rename).filter((other) => other !== path)
    const { conflict, rawContent } = await readFileConflict(path, { git, signal }, 'both-modified')
    if (!conflict) {
      // No markers were found, so the content is open only if the two names hold different blobs.
      // With equal oids the choice of the name is the whole decision.
      const [own, other] = [entryOf(rename.oursPath)?.current, entryOf(rename.theirsPath)?.incoming]
      // Each name would keep its side's content alone.
      if (own?.oid !== other?.oid) return skip(path, 'unmergeable')
      return { filePath: path, content: '', strategy: 'mechanical', chunks: [], confidence, description, retiredPaths }
    }
    if (isNoSharedText(rawContent)) return skip(path, 'unmergeable')
    // Their lines collided too, and git has marked that under both names.
    conflicts.set(path, conflict)
    // The result is as sure as its weaker half: a name chosen at 0.9 with text merged at 0.6 gives
    // 0.6. If no text resolution comes back, the rename has none either.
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

  // Wraps the work on one file in its two progress events. An error becomes an entry in `errors`,
  // and the file is still reported as complete, with the method "skipped" and confidence 0. On
  // cancellation the error is thrown on and no completion is reported.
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
  // A rename is reported under its old name, since the surviving one isn't known when the work
  // starts.
  const work = [...renames.map((rename) => () => decide(rename.basePath, () => decideRename(rename))), ...single]
  const outcomes = await mapSettledWithConcurrency(work, filesAtOnce, (start) => start())
  // Ordinary errors were caught in `decide`, so what is rejected here, such as a cancellation, has
  // to reach the caller instead of a partial result.
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason
  // As git lists them, whichever was decided first.
  const order = (path: string) => files.indexOf(path)
  resolutions.sort((a, b) => order(a.filePath) - order(b.filePath))
  return { resolutions, errors, skipped, conflicts }
}
