/*
 * Gathers the comments, the draft and the ways to deliver and write them for one home. The home's
 * key picks both the draft and the comments, and the writes build on the delivery.
 */
import { useEffect, useMemo } from 'react'
import type { CommentHome } from '#ui/work/git/comment-home.ts'
import { keepWrittenComments, useCommentDraft, useTaskComments } from '../comments/comment-homes.ts'
import { useCommentDelivery, type DeliveryOptions } from '../comments/use-comment-delivery.ts'
import { useCommentWrites } from '../comments/use-comment-writes.ts'
import type { CommentThreads } from './comment-threads.ts'

interface ThreadsOptions extends DeliveryOptions, Pick<CommentThreads, 'selectLines' | 'leave'> {
  noteName?: string
}

/**
 * Without a home the hooks still have to run, so they get an empty key.
 */
const keyOfHome = (home: CommentHome) => (home.kind === 'home' ? home.storeKey : '')

/** The comments of a place, and all that can be done with them. Give it the same functions each time. */
export function useCommentThreads({ home, noteName, selectLines, leave, ...options }: ThreadsOptions): CommentThreads {
  useEffect(keepWrittenComments, [])
  const delivery = useCommentDelivery({ home, ...options })
  const writes = useCommentWrites(home, delivery)
  const storeKey = keyOfHome(home)
  const draft = useCommentDraft(storeKey)
  // These are the comments of the whole task; `savedIds` isn't narrowed to this home.
  const { comments: all, savedIds } = useTaskComments(home.kind === 'home' ? home.taskId : '')
  const comments = useMemo(
    () => new Map(all.filter(({ homeKey }) => homeKey === storeKey).map((item) => [item.id, item])),
    [all, storeKey],
  )
  // The controller's `renderAnnotation` depends on this object. A new function on each render
  // would make it a new one each time.
  return useMemo(
    () => ({ storeKey, comments, savedIds, draft, noteName, delivery, writes, selectLines, leave }),
    [storeKey, comments, savedIds, draft, noteName, delivery, writes, selectLines, leave],
  )
}
