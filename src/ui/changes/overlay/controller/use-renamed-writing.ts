import { useLayoutEffect, useMemo } from 'react'
import type { LinesRequest } from '#common/git/found-lines.ts'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { useFoundLines } from '#ui/changes/data/found-lines.ts'
import { keptEditsOf, useKeptEdits } from '#ui/changes/edits/kept-edits.ts'
import { commentHomes, useCommentDraft } from '#ui/changes/review/comments/comment-homes.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'

/**
 * What the person is writing in a file, or about it, follows the file when an agent renames it: no view shows the old path
 * any more. `renamed`: by that path, as far as this page has seen it happen, so that nobody loses the field under their hands.
 * Edits that an earlier page has left are found by the text that they began from; comments see to that where they are shown.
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
  const begun = useMemo(
    () =>
      new Map(
        edits.flatMap(({ path, base: text }): [string, LinesRequest][] =>
          text === undefined ? [] : [[path, { path, text, startLine: 1, endLine: 1 }]],
        ),
      ),
    [edits],
  )
  const found = useFoundLines(repoPath, begun)
  useLayoutEffect(() => {
    for (const { path } of edits) {
      const now = renamed.get(path) ?? found.get(path)
      if (now && now.path !== path) kept.rename(path, now.path)
    }
  }, [edits, kept, renamed, found])
}
