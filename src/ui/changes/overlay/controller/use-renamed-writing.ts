import { useLayoutEffect } from 'react'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { keptEditsOf, useKeptEdits } from '#ui/changes/edits/kept-edits.ts'
import { commentHomes, useCommentDraft } from '#ui/changes/review/comments/comment-homes.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'

/**
 * What the person is writing in a file, or about it, follows the file when an agent renames it: no view shows the old path
 * any more. `renamed`: by that path.
 */
export function useRenamedWriting(
  { path: repoPath, resourceId }: Pick<ChangesWorktree, 'path' | 'resourceId'>,
  renamed: ReadonlyMap<string, FileKey>,
): void {
  const draft = useCommentDraft(resourceId)
  useLayoutEffect(() => {
    const now = draft?.scope === 'working' ? renamed.get(draft.path) : undefined
    if (draft && now) commentHomes.setDraft(resourceId, { ...draft, path: now.path })
  }, [draft, renamed, resourceId])

  const kept = keptEditsOf(repoPath)
  const edits = useKeptEdits(kept)
  useLayoutEffect(() => {
    for (const { path } of edits) {
      const now = renamed.get(path)
      if (now) kept.rename(path, now.path)
    }
  }, [edits, kept, renamed])
}
