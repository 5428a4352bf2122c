import { useMemo } from 'react'
import type { FoundLines, LinesRequest } from '#common/git/found-lines.ts'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { useFoundLines } from '#ui/changes/data/found-lines.ts'
import type { CommentDraft } from '../comment-placement.ts'
import { isInRevision, type ShownRevision } from './place-comment.ts'

/** Stands for what is being written among the ids of comments. */
export const draftId = 'draft'

type Commented = Pick<ReviewItem, 'path' | 'side' | 'startLine' | 'endLine' | 'scope' | 'baseRevision' | 'note'>

interface LocatedOptions {
  repoPath: string | undefined
  comments: readonly ReviewItem[]
  draft: CommentDraft | undefined
  /** What the view shows. All its files are of the same revisions. */
  shown: (ShownRevision & { baseRevision: string | null }) | undefined
  showsWhole: boolean
}

/** Git's name for a text, and null for one that can't be told. */
type Text = { commit: string } | 'working' | null

const commitOf = (text: Text) => (text === 'working' || text === null ? undefined : text.commit)

/** The text that has the lines of a comment, and the one in which a view shows them. */
function textsOf(
  { side, scope, baseRevision }: Commented,
  { shown, showsWhole }: Pick<LocatedOptions, 'shown' | 'showsWhole'>,
): [own: Text, shown: Text] {
  const ofBase = (revision: string | null | undefined): Text => (revision ? { commit: revision } : null)
  if (side === 'additions') return [scope, shown?.scope ?? null]
  // A whole file has no removed lines, only what stands in their place.
  return [ofBase(baseRevision), showsWhole ? (shown?.scope ?? null) : ofBase(shown?.baseRevision)]
}

/**
 * The comments with their lines in the texts that a view shows. Those on the working copy are kept there by the back end, and it
 * finds the lines of all others: a search for what they say would lead to others that say the same.
 */
export function useLocatedComments({ repoPath, comments, draft, shown, showsWhole }: LocatedOptions) {
  const plans = useMemo(() => {
    const requests = new Map<string, LinesRequest>()
    const followed = new Set<string>()
    const plan = (id: string, comment: Commented) => {
      if (!shown || comment.note || !isInRevision(comment, shown)) return
      const [own, there] = textsOf(comment, { shown, showsWhole })
      if (own === null || there === null) return
      const [revision, at] = [commitOf(own), commitOf(there)]
      const { path, startLine, endLine } = comment
      if (revision === at) followed.add(id)
      else requests.set(id, { path, startLine, endLine, ...(revision && { revision }), ...(at && { at }) })
    }
    for (const comment of comments) plan(comment.id, comment)
    if (draft) plan(draftId, draft)
    // Until its text is read, it is found by what it quotes.
    if (draft?.scope === 'working' && draft.side === 'additions' && !draft.seen) followed.delete(draftId)
    return { requests, followed }
  }, [comments, draft, shown, showsWhole])
  const found = useFoundLines(repoPath, plans.requests)
  return useMemo(() => {
    const place = <Item extends Commented>(id: string, item: Item): Item => {
      const lines = found.get(id)
      return lines ? { ...item, ...placeOf(lines) } : item
    }
    const isFound = (id: string) => found.get(id) != null
    return {
      comments: comments.map((comment) => place(comment.id, comment)),
      draft: draft && place(draftId, draft),
      followed: plans.followed.union(new Set([...found.keys()].filter(isFound))),
    }
  }, [comments, draft, found, plans])
}

const placeOf = ({ path, startLine, endLine }: FoundLines) => ({ path, startLine, endLine })
