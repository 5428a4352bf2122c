/*
 * Holds the comments that this page knows of before the back end does: one draft for each home,
 * and the items still being saved. Both live in a single page value that is replaced on every
 * change, while the words of a draft are kept apart in `commentTexts` under `draft:` and the
 * home's key. Hooks read the drafts and merge the unsaved items into a task's loaded ones. Once
 * `keepWrittenComments` has run, changes to either store are also kept for the next page.
 */
import { useMemo, useSyncExternalStore } from 'react'
import { useQuery } from '@tanstack/react-query'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { movedWorktrees, resourceIdAfterMove } from '#ui/changes/data/moved-worktrees.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { keepForNextPage } from '#ui/foundation/drafts/for-next-page.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { createUnsavedHold } from '#ui/foundation/unsaved-work.ts'
import { reviewItemsQuery } from '#ui/session/transcript/requests/reviews/review-items.ts'
import type { CommentDraft } from '../comment-placement.ts'
import { commentTexts, type TextKey, type WrittenText } from './comment-texts.ts'

interface PageComments {
  /** The one comment that each home's views are writing, by the home's key. */
  drafts: ReadonlyMap<string, CommentDraft>
  /** Comments on their way to the back end. */
  unsaved: readonly ReviewItem[]
}

const page = createPageValue<PageComments>({ drafts: new Map(), unsaved: [] })
const holdPage = createUnsavedHold()
/**
 * Replaces the whole value, as subscribers compare it by identity. The hold is worked out from the
 * value just set, and only unsaved items raise it, not drafts.
 */
function change(part: Partial<PageComments>): void {
  page.set({ ...page.read(), ...part })
  holdPage(page.read().unsaved.length > 0)
}

/** What this page knows of comments ahead of the back end. */
export const commentHomes = {
  draftOf: (storeKey: string): CommentDraft | undefined => page.read().drafts.get(storeKey),
  /** The text that is being written stays. */
  setDraft(storeKey: string, draft: CommentDraft | undefined): void {
    // A copy, so that a loop over the earlier map, like the one for moved worktrees, doesn't run
    // into the keys added meanwhile.
    const drafts = new Map(page.read().drafts)
    if (draft) drafts.set(storeKey, draft)
    else drafts.delete(storeKey)
    change({ drafts })
  },
  // Drops the words along with the lines, where `setDraft` with undefined leaves the words behind.
  discardDraft(storeKey: string): void {
    commentHomes.setDraft(storeKey, undefined)
    commentTexts.set(`draft:${storeKey}`, undefined)
  },
  isDraftEmpty: (storeKey: string): boolean => !commentTexts.read(`draft:${storeKey}`)?.trim(),

  insert: (item: ReviewItem): void => change({ unsaved: [...page.read().unsaved, item] }),
  withdraw: (id: string): void => change({ unsaved: page.read().unsaved.filter((item) => item.id !== id) }),
}

movedWorktrees.add((move) => {
  for (const [id, draft] of page.read().drafts) {
    const now = resourceIdAfterMove(move, id)
    // For an unchanged key, the discard below would delete the very draft that was just set.
    if (now === id) continue
    // The words go first, so that the draft never appears under its new key without them.
    commentTexts.set(`draft:${now}`, commentTexts.read(`draft:${id}`))
    commentHomes.setDraft(now, draft)
    commentHomes.discardDraft(id)
  }
})

interface WrittenComments {
  texts: [TextKey, WrittenText][]
  drafts: [storeKey: string, CommentDraft][]
}

/**
 * Drafts whose text is missing or blank are left out: lines that were chosen without a word
 * written aren't kept.
 */
function readWritten(): WrittenComments | undefined {
  const texts = commentTexts.list()
  return texts.length > 0
    ? { texts, drafts: [...page.read().drafts].filter(([storeKey]) => !commentHomes.isDraftEmpty(storeKey)) }
    : undefined
}

function takeOver({ texts, drafts }: WrittenComments): void {
  for (const [storeKey, draft] of drafts) {
    // A draft already begun on this page wins over the one that was left.
    if (!commentHomes.draftOf(storeKey)) commentHomes.setDraft(storeKey, draft)
  }
  for (const [key, text] of texts) commentTexts.join(key, text)
}

/**
 * Guards against subscribing twice.
 */
let isKept = false

/** What is written of comments outlives the page from now on, and what an earlier one has left is there again. */
export function keepWrittenComments(): void {
  if (isKept) return
  isKept = true
  const save = keepForNextPage('comments', readWritten, takeOver)
  page.subscribe(save)
  commentTexts.subscribe(save)
}

/**
 * The snapshot is the stored draft object itself, so a change to another home's draft causes no
 * new render here.
 */
export const useCommentDraft = (storeKey: string | undefined): CommentDraft | undefined =>
  useSyncExternalStore(page.subscribe, () => (storeKey === undefined ? undefined : page.read().drafts.get(storeKey)))

export interface TaskComments {
  /** With those that are still being saved. */
  comments: readonly ReviewItem[]
  /** What the back end has. */
  savedIds: ReadonlySet<string>
  /**
   * False for an empty task id, even while the query counts as pending.
   */
  isPending: boolean
  /**
   * Set only while nothing was ever loaded; a later failed refetch leaves the comments standing
   * without an error.
   */
  error: Error | null
  retry: () => void
}

/**
 * One shared array, since a new one at each render would defeat the memo below.
 */
const noItems: readonly ReviewItem[] = []

/** A task's comments on lines, without the lines that were only sent along. */
export function useTaskComments(taskId: string): TaskComments {
  const {
    data: saved = noItems,
    isPending,
    error,
    dataUpdatedAt,
    refetch,
  } = useQuery(reviewItemsQuery(useBackendClient(), taskId))
  const { unsaved } = useSyncExternalStore(page.subscribe, page.read)
  return useMemo(() => {
    const savedIds = new Set(saved.map(({ id }) => id))
    // An item may be in both lists for a while, and then the saved one counts: saved a, b and
    // unsaved b, c give a, b, c.
    const added = unsaved.filter((item) => item.taskId === taskId && !savedIds.has(item.id))
    const comments = [...saved, ...added].filter(({ kind }) => kind === 'comment')
    return {
      comments,
      savedIds,
      isPending: isPending && taskId !== '',
      error: dataUpdatedAt === 0 ? error : null,
      retry: () => void refetch(),
    }
  }, [saved, unsaved, taskId, isPending, error, dataUpdatedAt, refetch])
}
