/*
 * Settles a delete-modify conflict in favour of the deletion and leaves a warning about the edits
 * that go with it. `resolveDeleteModify` measures the other side's changes, has
 * `findDeletingCommit` search the log for the commit that removed the file, and words its texts by
 * what the search gives. It only returns a decision; removing the file is left to whoever applies
 * it.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import { logCommits } from '../model/git-reads.ts'
import { buildFileResolution } from './build-resolution.ts'
import {
  otherSide,
  sideLabels,
  type ConflictContext,
  type ConflictGitPort,
  type FileConflict,
  type FileResolution,
  type Side,
} from './conflict.ts'
import { readSideVersions, toThreeWayDiff } from './side-versions.ts'

interface Reading {
  git: ConflictGitPort
  signal?: AbortSignal
}

/**
 * Given to each kept deletion, whether or not its commit was found.
 */
const keptDeletionConfidence = 0.8

/** The deletion is kept, and the reviewer hears what went with it. */
export async function resolveDeleteModify(
  conflict: FileConflict,
  context: ConflictContext,
  { git, signal, earlierPath }: Reading & { earlierPath?: string },
): Promise<FileResolution> {
  const { filePath, deletedBy = 'ours' } = conflict
  const changedBy = otherSide(deletedBy)
  // In a rebase where 'ours' deleted the file, `deleting` is "target branch" and `other` is
  // "replayed commit".
  const { [deletedBy]: deleting, [changedBy]: other } = sideLabels(context.operation)
  const { oursStats, theirsStats } = toThreeWayDiff(await readSideVersions(git, filePath, signal))
  // Only the side that still has the file has edits to lose. Without its stats the texts leave the
  // size out.
  const stats = changedBy === 'ours' ? oursStats : theirsStats
  const size = stats ? ` (+${stats.insertions} −${stats.deletions} lines)` : ''
  const find = (path: string) => findDeletingCommit(path, deletedBy, context, { git, signal })
  // Only 'none' leads to a second search under the earlier path; 'unknown' means that the log gave
  // no answer.
  let deletion = await find(filePath)
  // The other side may have renamed the file as well.
  if (deletion.kind === 'none' && earlierPath !== undefined && earlierPath !== filePath)
    deletion = await find(earlierPath)

  const description =
    deletion.kind === 'found'
      ? `Deleted: the ${deleting} removed the file; the ${other}'s changes to it${size} were dropped.`
      : `Deleted: the ${deleting} does not have the file; the ${other}'s changes to it${size} were dropped.`
  // All three sentences are built before one is picked, so `deletion.commit` is read for each kind
  // and may be undefined in a sentence that is not used.
  const sentence = {
    found: `The ${deleting} removed this file in ${deletion.commit}; the ${other}'s changes to it${size} were dropped with it.`,
    none: `The ${deleting} does not have this file and no commit on it removed the file, so the file comes from a line merged into the ${other}; the ${other}'s changes to it${size} were dropped.`,
    unknown: `The ${deleting} does not have this file; the ${other}'s changes to it${size} were dropped.`,
  }[deletion.kind]
  return {
    ...buildFileResolution({ ...conflict, deletedBy }, [], {
      confidence: keptDeletionConfidence,
      fileStrategy: 'deleted',
      description,
    }),
    findings: [
      {
        category: 'dropped-edits',
        severity: 'warning',
        tier: 'file',
        location: { file: filePath, line: 1 },
        message: `${sentence} If they are still needed, apply them where that code now lives.`,
      },
    ],
  }
}

/**
 * The optional `never` lets `commit` be read without checking the kind first.
 */
type DeletingCommit = { kind: 'found'; commit: string } | { kind: 'none' | 'unknown'; commit?: never }

export async function findDeletingCommit(
  path: string,
  side: Side,
  { refs }: Pick<ConflictContext, 'refs'>,
  { git, signal }: Reading,
): Promise<DeletingCommit> {
  if (!refs) return { kind: 'unknown' }
  // With a base, only the side's commits since then are searched, as in `base..theirs`; without
  // one, its whole history.
  const ref = refs.base ? `${refs.base}..${refs[side]}` : refs[side]
  try {
    // The format puts a tab between hash and subject, on which the split below relies. An empty
    // log gives an empty hash and so 'none'.
    const log = await logCommits(git, { ref, path, maxCount: 1, diffFilter: 'D', format: '%h%x09%s', signal })
    const [hash, subject] = log.trim().split('\t')
    return hash && subject ? { kind: 'found', commit: `${hash} "${subject}"` } : { kind: 'none' }
  } catch (err) {
    // An abort or a cancellation has to stop the run. Other failures cost only the commit's name
    // in the warning.
    if (signal?.aborted) throw abortError(signal)
    if (isCancellation(err)) throw err
    return { kind: 'unknown' }
  }
}
