/*
 * Decides where a comment leads when it is opened, and how the changes of a worktree show it.
 * locateComment sorts a comment into one of four kinds of place, and changesViewOfComment builds
 * the view state that selects its file, in a scope that contains it. Both work from their
 * arguments alone and keep no state.
 */
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { sectionOfScope } from '#ui/changes/data/scope-files.ts'
import type { DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { isPlaceholderId, type CommentOrigin } from '#ui/work/git/comment-home.ts'

export type CommentLocation =
  | { kind: 'here'; worktree: ChangesWorktree }
  | { kind: 'note'; noteId: string }
  | { kind: 'open-file'; path: string; origin?: CommentOrigin }
  /** The comment's worktree was removed. */
  | { kind: 'gone' }

/**
 * Takes "/a", "\a" and "C:/a", but neither "src/a" nor "C:a".
 */
const isAbsolute = (path: string) => /^(?:[\\/]|[a-z]:[\\/])/i.test(path)

export function locateComment(item: ReviewItem, worktrees: readonly ChangesWorktree[]): CommentLocation {
  const { homeKey, path, root, note, originSessionId, taskId, worktreeId } = item
  if (note) return { kind: 'note', noteId: note.noteId }
  const worktree = worktrees.find(({ resourceId }) => resourceId === homeKey)
  if (worktree) return { kind: 'here', worktree }
  // Files outside of the task's worktrees: in a folder that the task doesn't hold, or anywhere else.
  const isOutside = root === null || isPlaceholderId(homeKey)
  const file = root === null ? path : `${root}/${path}`
  // The root "/x" and the path "a.ts" give "/x/a.ts". It opens only for a placeholder homeKey: any
  // other homeKey that matches no worktree means that the worktree is gone, even if the path is
  // absolute.
  if (!isOutside || !isAbsolute(file)) return { kind: 'gone' }
  return {
    kind: 'open-file',
    path: file,
    ...(originSessionId !== null && { origin: { sessionId: originSessionId, taskId, worktreeId } }),
  }
}

/** How the changes of a worktree show a comment. `uncommitted`: its changed files, where they are known. */
export function changesViewOfComment(
  { id, path, side, startLine, scope: commentScope }: ReviewItem,
  worktreeResourceId: string,
  { head, uncommitted }: { head: string | null | undefined; uncommitted: ReadonlySet<string> },
): DiffViewState {
  const scope = scopeOfComment(commentScope, path, head, uncommitted)
  return {
    worktreeResourceId,
    scope,
    selection: [{ path, section: sectionOfScope(scope) }],
    pinnedScope: true,
    ...(side === 'additions' ? { view: 'file', line: startLine, lineComment: id } : { view: 'changes' }),
  }
}

function scopeOfComment(
  scope: ReviewItem['scope'],
  path: string,
  head: string | null | undefined,
  uncommitted: ReadonlySet<string>,
): DiffScope {
  // A file that isn't in `uncommitted` has nothing to show among the working changes, so the scope
  // widens to all changes.
  if (scope === 'working') return { kind: uncommitted.has(path) ? 'working' : 'all' }
  const { commit } = scope
  // The head commit needs no pick. Any other commit becomes a range of one, with the same oldest
  // and newest.
  return { kind: 'commits', pick: commit === head ? null : { oldest: commit, newest: commit } }
}
