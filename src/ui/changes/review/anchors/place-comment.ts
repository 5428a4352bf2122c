import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { DiffItemModel, DocumentModel, ItemDocuments } from '#ui/changes/code/code-documents.ts'
import type { CommentPlacement, CommentRange } from '../comment-placement.ts'
import { findMovedLines, findOnlyLines, isAtItsLines } from '#common/reviews/find-quoted-lines.ts'

export type AnchoredComment = Pick<ReviewItem, 'side' | 'startLine' | 'endLine' | 'quoted' | 'scope'>

/** What a view compares, or shows whole. */
export interface ShownRevision {
  /** Null while it isn't known. */
  scope: ReviewItem['scope'] | null
  /** The view shows this revision alone. The files on the disk, and all commits of a branch, go on with the branch. */
  pinned: boolean
}

export type NotShownReason =
  | 'revision-unknown'
  | 'other-revision'
  /** The comment's file isn't among those of the view. */
  | 'not-shown'
  /** In a part of the file that isn't read yet. */
  | 'unloaded'
  /** Among unchanged lines that the diff folds away. */
  | 'unexpanded'

/**
 * Comments on a commit stay with the code that came from it. Those on the working copy say nothing of a single commit,
 * but their lines become part of the branch's.
 */
export function isInRevision({ scope }: Pick<ReviewItem, 'scope'>, shown: ShownRevision): boolean {
  if (shown.scope === null) return false
  if (!shown.pinned) return true
  return scope !== 'working' && shown.scope !== 'working' && scope.commit === shown.scope.commit
}

/**
 * Where a comment stands now. `documents` are absent while the file isn't read; `partial`: only the beginning of a file that
 * is shown whole is there. `followed`: the back end keeps the comment at its lines in this very text, so that other lines which
 * say the same are others. It may be a moment behind.
 */
export function placeComment(
  comment: AnchoredComment,
  documents: ItemDocuments | undefined,
  { showsWhole, partial, followed }: { showsWhole: boolean; partial: boolean; followed: boolean },
): CommentPlacement {
  const { side, startLine, endLine } = comment
  const own = { side, startLine, endLine }
  if (!documents) {
    if (showsWhole && side === 'deletions') return { state: 'outdated', ...lineAt('additions', startLine) }
    return { state: 'exact', ...own }
  }
  if (documents.kind === 'diff') return placeInDiff(comment, documents, followed)

  const { lineText, lineCount = 0 } = documents.file
  const isBeyond = partial && startLine > lineCount
  if (side === 'deletions') {
    if (isBeyond) return { state: 'unloaded', ...lineAt('additions', startLine) }
  } else {
    if (endLine <= lineCount && isAtItsLines(comment, lineText)) return { state: 'exact', ...own }
    if (partial) return { state: 'unloaded', ...own }
    const moved = (followed ? findOnlyLines : findMovedLines)(comment, lineText, lineCount)
    if (moved) return { state: 'moved', side, ...moved }
  }
  return { state: 'outdated', ...lineAt('additions', Math.max(1, Math.min(startLine, lineCount))) }
}

const lineAt = (side: CommentRange['side'], line: number): CommentRange => ({ side, startLine: line, endLine: line })

const documentAt = (documents: DiffItemModel, side: CommentRange['side']): DocumentModel =>
  side === 'deletions' ? documents.old : documents.new

function lastHeldLine({ lineCount, heldLines }: DocumentModel): number {
  if (lineCount !== undefined) return lineCount
  let last = 0
  for (const line of heldLines()) last = line
  return last
}

function placeInDiff(comment: AnchoredComment, documents: DiffItemModel, followed: boolean): CommentPlacement {
  const { side, startLine, endLine } = comment
  const document = documentAt(documents, side)
  const last = lastHeldLine(document)
  if (last > 0) {
    if (isAtItsLines(comment, document.lineText)) return { state: 'exact', side, startLine, endLine }
    // Of equal lines, the hunks may hold another than the one that was meant.
    const moved =
      !documents.hasUnheldContext && (followed ? findOnlyLines : findMovedLines)(comment, document.lineText, last)
    if (moved) return { state: 'moved', side, ...moved }
    // Until the rest is read, nobody can say that the lines are gone.
    if (documents.partial && documents.hasUnheldContext) return { state: 'unloaded', side, startLine, endLine }
  }
  const nearest = nearestShownLine(documents, side, startLine)
  if (nearest !== undefined) return { state: 'outdated', ...lineAt(side, nearest) }
  const other = side === 'additions' ? 'deletions' : 'additions'
  const across = nearestShownLine(documents, other, startLine)
  return { state: 'outdated', ...(across === undefined ? lineAt(side, startLine) : lineAt(other, across)) }
}

/** The lines of a side that stand in the hunks. */
function* shownLines({ rows }: DiffItemModel, side: CommentRange['side']): Iterable<number> {
  for (const row of rows) {
    if (row.kind === 'context' && row.gap) continue
    if (side === 'deletions' && row.kind !== 'addition') yield row.oldLine
    if (side === 'additions' && row.kind !== 'deletion') yield row.newLine
  }
}

function nearestShownLine(documents: DiffItemModel, side: CommentRange['side'], wanted: number): number | undefined {
  let nearest: number | undefined
  for (const line of shownLines(documents, side)) {
    if (nearest === undefined || Math.abs(line - wanted) < Math.abs(nearest - wanted)) nearest = line
    if (line >= wanted) break
  }
  return nearest
}

export const isPlacedInHunks = (documents: DiffItemModel, { side, endLine }: CommentRange): boolean =>
  nearestShownLine(documents, side, endLine) === endLine

/** Why a view that holds the comment's file doesn't show it; nothing when it does. */
export function whyNotShown(
  comment: AnchoredComment,
  shown: ShownRevision,
  placement: CommentPlacement,
  documents: ItemDocuments | undefined,
): NotShownReason | undefined {
  if (!isInRevision(comment, shown)) return shown.scope === null ? 'revision-unknown' : 'other-revision'
  if (!documents) return undefined
  if (documents.kind === 'file') return placement.state === 'unloaded' ? 'unloaded' : undefined
  return isPlacedInHunks(documents, placement) ? undefined : 'unexpanded'
}
