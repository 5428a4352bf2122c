/*
 * Builds the diff objects that the view draws: buildFileDiff from git's hunks, and
 * buildPlaceholderDiff from line counts alone. Facts that such an object has no field for are kept
 * beside it, keyed by the object itself, and are read back through diffNotesOf and
 * isPlaceholderDiff. A copy of a diff therefore has neither notes nor the mark of a placeholder.
 */
import { processFile, type ChangeTypes, type FileDiffMetadata } from '@pierre/diffs'
import type { ChangedFileDiff, DiffSummaryFile } from '#common/git/diffs.ts'
import { contentHashKey } from '#common/text/content-hash.ts'
import { readHunkLines } from './hunk-lines.ts'
import { foldSurround, makePatchText } from './patch-text.ts'

/**
 * Stands on each side of the placeholder's single change.
 */
const placeholderContextLines = 3

interface DiffNotes {
  /** Lines of the new text that no hunk of git's holds. */
  foldedLines: ReadonlySet<number>
  /** Nothing follows the last hunk. */
  endsWithLastHunk: boolean
}

const notes = new WeakMap<FileDiffMetadata, DiffNotes>()
const placeholders = new WeakSet<FileDiffMetadata>()

export const diffNotesOf = (diff: FileDiffMetadata): DiffNotes | undefined => notes.get(diff)
export const isPlaceholderDiff = (diff: FileDiffMetadata): boolean => placeholders.has(diff)

/**
 * A status that isn't listed is drawn as a plain 'change'.
 */
const typesByStatus: Partial<Record<ChangedFileDiff['status'], ChangeTypes>> = {
  added: 'new',
  deleted: 'deleted',
  renamed: 'rename-changed',
}

/** Nothing for a file without hunks. `addedText`: the whole text of an added file, where it is known. */
export function buildFileDiff(
  file: ChangedFileDiff,
  sourceKey: string,
  addedText?: string,
): FileDiffMetadata | undefined {
  if (file.hunks.length === 0) return undefined
  const { path, oldPath } = file
  const { hunks, foldedLines, endsAtFileEnd } = foldSurround(file)
  const text = makePatchText({ ...file, hunks })
  // The hash of the patch text gives a file a new key as soon as its hunks differ, even under the
  // same source and path.
  const key = ['git-diff', sourceKey, oldPath ?? '', path, contentHashKey(text).key].join(':')
  // A text that doesn't match the hunks line for line is dropped, and the diff is then built from
  // the patch alone.
  const whole = file.status === 'added' && isTextOfHunks(file, addedText) ? addedText : undefined
  // The same patch text can come with or without more lines after it, so the key also tells
  // whether the file ends there.
  const diff = processFile(text, {
    cacheKey: endsAtFileEnd ? `${key}:end` : key,
    isGitDiff: true,
    ...(whole !== undefined && { oldFile: { name: path, contents: '' }, newFile: { name: path, contents: whole } }),
  })
  if (!diff) return undefined
  // The parser trims names, and reads others out of some.
  diff.name = path
  diff.type = typesByStatus[file.status] ?? 'change'
  if (diff.type === 'rename-changed' && oldPath !== undefined) diff.prevName = oldPath
  else delete diff.prevName
  // The notes describe what lies outside the hunks, which matters only while the diff lacks the
  // whole texts.
  if (diff.isPartial) notes.set(diff, { foldedLines, endsWithLastHunk: endsAtFileEnd })
  return diff
}

/** A file may have changed between the read of its diff and that of its text. */
const isTextOfHunks = ({ hunks }: ChangedFileDiff, text: string | undefined) =>
  text?.replace(/\n$/, '') ===
  hunks
    .flatMap(readHunkLines)
    .map(({ content }) => content)
    .join('\n')

/** Stands for a file whose lines aren't read yet, at about its height. */
export function buildPlaceholderDiff(file: DiffSummaryFile, sourceKey: string): FileDiffMetadata {
  const { path, oldPath, status } = file
  const type = typesByStatus[status] ?? 'change'
  // A deleted file can't have additions, nor a new one deletions, whatever the summary says.
  // Counts that are absent become 0.
  const additions = type === 'deleted' ? 0 : (file.additions ?? 0)
  const deletions = type === 'new' ? 0 : (file.deletions ?? 0)
  const context = type === 'new' || type === 'deleted' ? 0 : placeholderContextLines
  // A changed file with 5 additions and 2 deletions gets 5 + 6 = 11 new and 2 + 6 = 8 old lines.
  // Side by side that is 6 + 5 = 11 rows, as deletions stand next to additions; in one column it
  // is 6 + 5 + 2 = 13.
  const [newCount, oldCount] = [additions + 2 * context, deletions + 2 * context]
  // A side without lines starts at 0, as in git's own headers: 5 lines in a new file give -0,0
  // +1,5.
  const [newStart, oldStart] = [Math.min(newCount, 1), Math.min(oldCount, 1)]
  const splitLineCount = 2 * context + Math.max(additions, deletions)
  const unifiedLineCount = 2 * context + additions + deletions
  const contextAt = (index: { additionLineIndex: number; deletionLineIndex: number }) =>
    context > 0 ? [{ type: 'context' as const, lines: context, ...index }] : []
  // The counts, the line indexes and the arrays of lines have to agree, so all of them derive from
  // the same few numbers above.
  const diff: FileDiffMetadata = {
    name: path,
    ...(type === 'rename-changed' && oldPath !== undefined && { prevName: oldPath }),
    ...(context === 0 && { mode: '100644' }),
    type,
    hunks: [
      {
        collapsedBefore: 0,
        additionStart: newStart,
        additionCount: newCount,
        additionLines: additions,
        additionLineIndex: 0,
        deletionStart: oldStart,
        deletionCount: oldCount,
        deletionLines: deletions,
        deletionLineIndex: 0,
        hunkContent: [
          ...contextAt({ additionLineIndex: 0, deletionLineIndex: 0 }),
          { type: 'change', additions, deletions, additionLineIndex: context, deletionLineIndex: context },
          ...contextAt({ additionLineIndex: context + additions, deletionLineIndex: context + deletions }),
        ],
        hunkSpecs: `@@ -${oldStart},${oldCount} +${newStart},${newCount} @@\n`,
        splitLineStart: 0,
        splitLineCount,
        unifiedLineStart: 0,
        unifiedLineCount,
        noEOFCRDeletions: false,
        noEOFCRAdditions: false,
      },
    ],
    splitLineCount,
    unifiedLineCount,
    isPartial: true,
    additionLines: blankLines(newCount),
    deletionLines: blankLines(oldCount),
    additionCharacterCount: newCount,
    deletionCharacterCount: oldCount,
    cacheKey: `placeholder:${sourceKey}:${oldPath ?? path}:${path}:+${additions}-${deletions}`,
  }
  // createFullTexts goes by this mark: it refuses to load such a diff and gives no whole diff for
  // it.
  placeholders.add(diff)
  return diff
}

/**
 * Each line is a single line break, which is why the character counts above equal the line counts.
 */
const blankLines = (count: number) => Array.from({ length: count }, () => '\n')
