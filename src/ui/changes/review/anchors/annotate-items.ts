import type { FileDiffMetadata } from '@pierre/diffs'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { ItemDocuments } from '#ui/changes/code/code-documents.ts'
import type { ViewerItem } from '#ui/changes/code/viewer-item.ts'
import type { CommentDraft, CommentPlacement, CommentThread } from '../comment-placement.ts'
import { draftId } from './use-located-comments.ts'
import {
  isInRevision,
  isPlacedInHunks,
  placeComment,
  whyNotShown,
  type NotShownReason,
  type ShownRevision,
} from './place-comment.ts'

/** A file as a view shows it. */
export interface ReviewedFile extends ShownRevision {
  /** From the worktree's root, as comments name it. */
  path: string
  /** What removed lines are of. */
  baseRevision: string | null
  /** The view has only the beginning of the file. */
  partial: boolean
}

interface AnnotateInput {
  items: readonly ViewerItem[]
  fileOf: (item: ViewerItem) => ReviewedFile | undefined
  documentsOf: (item: ViewerItem) => ItemDocuments | undefined
  /** The diff with its whole texts, as far as they are read. */
  wholeDiff: (diff: FileDiffMetadata) => FileDiffMetadata | undefined
  comments: readonly ReviewItem[]
  draft: CommentDraft | undefined
  /** Comments whose lines are those of the very text that is shown, by id; that of the draft is `draftId`. */
  followed: ReadonlySet<string>
  /** Comments that are to be seen also where the diff folds their lines away. */
  unfolded: ReadonlySet<string>
}

export interface PlacedComment {
  itemId: string
  placement: CommentPlacement
}

export interface AnnotatedItems {
  items: readonly ViewerItem[]
  /** Where each comment stands; in a file that is there more than once, where it is shown. */
  places: ReadonlyMap<string, PlacedComment>
  draftPlace: PlacedComment | undefined
  /** Where its lines went in the text that it is about. Another revision may have others that say the same. */
  movedDraft: CommentPlacement | undefined
  notShown: ReadonlyMap<string, NotShownReason>
  /** Items whose whole text is needed to say where their comments are. */
  unread: readonly ViewerItem[]
}

interface Annotated {
  source: ViewerItem
  key: string
  item: ViewerItem
}

/** Gives items their comments, and a new version only when those stand elsewhere. */
export function createItemAnnotator() {
  const known = new Map<string, Annotated>()

  function withThreads(
    source: ViewerItem,
    threads: ReadonlyMap<string, ThreadAt>,
    fileDiff?: FileDiffMetadata,
  ): ViewerItem {
    const before = known.get(source.id)
    if (threads.size === 0 && !before) return source
    const list = [...threads.values()]
    const key = JSON.stringify([list, fileDiff?.isPartial])
    if (before?.source === source && before.key === key) return before.item
    const version = Math.max(source.version ?? 0, before?.item.version ?? 0) + 1
    const annotations = list.map(({ side, line: lineNumber, thread }) => ({ side, lineNumber, metadata: thread }))
    // The annotations of a whole file have no use for a side.
    const item = { ...source, ...(fileDiff && { fileDiff }), annotations, version } as ViewerItem
    known.set(source.id, { source, key, item })
    return item
  }

  return ({
    items,
    fileOf,
    documentsOf,
    wholeDiff,
    comments,
    draft,
    followed,
    unfolded,
  }: AnnotateInput): AnnotatedItems => {
    const byPath = Map.groupBy(comments, ({ path }) => path)
    const places = new Map<string, PlacedComment>()
    const notShown = new Map<string, NotShownReason>(comments.map(({ id }) => [id, 'not-shown']))
    const unread: ViewerItem[] = []
    let draftPlace: PlacedComment | undefined
    let movedDraft: CommentPlacement | undefined

    const annotated = items.map((item) => {
      const file = fileOf(item)
      const own = (file && byPath.get(file.path)) ?? []
      const holdsDraft = draft !== undefined && draft.path === file?.path && isInRevision(draft, file)
      if (!file || (own.length === 0 && !holdsDraft)) return withThreads(item, noThreads)

      const documents = documentsOf(item)
      const threads = new Map<string, ThreadAt>()
      const threadAt = ({ side, endLine: line }: CommentPlacement) =>
        threads.getOrInsertComputed(`${side}:${line}`, () => ({ side, line, thread: { comments: [], draft: false } }))
      const how = { showsWhole: item.type === 'file', partial: file.partial }
      let needsWhole = false
      const isFolded = (placement: CommentPlacement) =>
        documents?.kind === 'diff' && !isPlacedInHunks(documents, placement)
      for (const comment of own.toSorted((one, other) => one.createdAt - other.createdAt)) {
        const placement = placeComment(comment, documents, { ...how, followed: followed.has(comment.id) })
        const reason = whyNotShown(comment, file, placement, documents)
        if (placement.state === 'unloaded' && item.type === 'diff') unread.push(item)
        if (reason === undefined || notShown.get(comment.id) === 'not-shown') {
          if (reason) notShown.set(comment.id, reason)
          else notShown.delete(comment.id)
          if (isInRevision(comment, file)) places.set(comment.id, { itemId: item.id, placement })
        }
        if (isInRevision(comment, file)) threadAt(placement).thread.comments.push({ id: comment.id, placement })
        if (unfolded.has(comment.id) && isFolded(placement)) needsWhole = true
      }
      if (holdsDraft) {
        const placement = placeComment(draft, documents, { ...how, followed: followed.has(draftId) })
        if (placement.state === 'unloaded' && item.type === 'diff') unread.push(item)
        else if (placement.state === 'moved' && draft.scope === file.scope) movedDraft = placement
        draftPlace = { itemId: item.id, placement }
        threadAt(placement).thread.draft = true
        if (isFolded(placement)) needsWhole = true
      }
      // The renderer draws no lines between hunks that it doesn't have.
      return withThreads(item, threads, needsWhole && item.type === 'diff' ? wholeDiff(item.fileDiff) : undefined)
    })
    return { items: annotated, places, draftPlace, movedDraft, notShown, unread }
  }
}

interface ThreadAt {
  side: CommentPlacement['side']
  line: number
  thread: CommentThread
}

const noThreads: ReadonlyMap<string, ThreadAt> = new Map()
