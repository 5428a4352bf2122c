/*
 * Turns what git tells of a changed file into short notes, and builds a diff for a file that git
 * has none for. The functions are pure: the notes come from modes, hunks and, where there are no
 * lines, from the contents of both sides.
 */
import type { ChangedFileDiff } from '#common/git/diffs.ts'
import type { FileContents } from '#common/git/file-contents.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** Git compares such a file without lines, or not at all. */
export const hasNoLines = ({ hunks, truncated }: ChangedFileDiff): boolean => hunks.length === 0 && !truncated

const submoduleMode = '160000'
const linkMode = '120000'

/**
 * Either side is enough, so a file that became a link or stopped being one counts too. Without a
 * diff the answer is false.
 */
export const isLink = (diff: Pick<ChangedFileDiff, 'mode' | 'oldMode'> | undefined): boolean =>
  diff?.mode === linkMode || diff?.oldMode === linkMode

/** What there is to say of a changed file beside its lines, or in place of them. */
export function describeFile(t: Translator, diff: ChangedFileDiff, contents: FileContents | undefined): string[] {
  const { mode, oldMode, oldPath, status, truncated } = diff
  const notes: string[] = []
  if (mode === submoduleMode || oldMode === submoduleMode) notes.push(t('changesViewer.submodule'))
  else if (isLink(diff)) notes.push(t('changesOverlay.symlinkStatus'))
  // An added or deleted file has just one side, so there is no change of mode to tell.
  if (mode && oldMode && mode !== oldMode && status !== 'added' && status !== 'deleted') {
    notes.push(t('changesViewer.modeChange', { from: oldMode, to: mode }))
  }
  // Ends here, as the missing lines are already explained by the size.
  if (truncated) return [...notes, t('changesViewer.tooLarge')]
  if (!hasNoLines(diff)) return notes
  const sides = [contents?.oldContent, contents?.newContent]
  // The first match wins. A file counts as empty only if at least one side has been read and each
  // side that is there is empty text.
  if (sides.some((content) => content?.kind === 'tooLarge')) notes.push(t('changesViewer.tooLarge'))
  else if (sides.some((content) => content?.kind === 'binary')) notes.push(t('changesViewer.binary'))
  else if (oldPath !== undefined) notes.push(t('changesViewer.renamedOnly'))
  else if (
    sides.some(Boolean) &&
    sides.every((content) => !content || (content.kind === 'text' && content.text === ''))
  ) {
    notes.push(t('changesViewer.empty'))
  }
  return notes
}

/** An untracked file has no diff of git's: all its lines are new. */
export function withAddedLines(diff: ChangedFileDiff, text: string): ChangedFileDiff {
  // The last newline is cut off first, or the split would add an empty line. Both "a\nb\n" and
  // "a\nb" give 2 lines and the header "@@ -0,0 +1,2 @@"; the second also gets git's marker for
  // the missing newline, which isn't counted.
  const isEnded = text.endsWith('\n')
  const lines = (isEnded ? text.slice(0, -1) : text).split('\n')
  const body = lines.map((line) => `+${line}`).join('\n')
  const hunk = {
    header: `@@ -0,0 +1,${lines.length} @@`,
    body: isEnded ? body : `${body}\n\\ No newline at end of file`,
  }
  return { ...diff, status: 'added', additions: lines.length, deletions: 0, hunks: [hunk] }
}
