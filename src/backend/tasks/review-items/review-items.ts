/*
 * Stores review items as database rows whose delivery is unsent, attached to a session or sent.
 * Attaching chooses the session, `beginSend` holds items in memory while a prompt is on its way,
 * and `markSent` or `revertSend` settles the outcome. Writes run in `change`, which collects the
 * touched tasks and emits their events after the commit. Decisions rest on whole items put
 * together from rows, sends, replies and the in-memory map, so a step that must see an earlier
 * write has to read again. The recorded sends are what delivery falls back to when an attachment
 * or a send is undone.
 */
import { randomUUID } from 'node:crypto'
import { deflateRawSync } from 'node:zlib'
import type { NewReviewItem, ReviewItem, ReviewReply } from '#common/reviews/review-item.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { ReviewItemRow } from '#backend/storage/tables/review-items.ts'
import { ReviewItemInvalidError, ReviewItemNotFoundError, ReviewItemReadOnlyError } from './errors.ts'
import { deliveryColumns, toReviewItem } from './item-rows.ts'
import { maxBodyLength, newItemRow, readNewReviewItem } from './new-item.ts'

export interface NewReply {
  taskId: string
  itemId: string
  author: ReviewReply['author']
  sessionId: string | null
  /**
   * With null, the reply is added however many the session wrote before.
   */
  promptId: string | null
  body: string
  /** The newest reply that the person had read when they wrote this one. */
  seenUpTo?: number | null
}

/**
 * Comments and context that people and agents attach to lines. They are collected for a task, sent with prompts,
 * answered and resolved. Each change is one transaction, after which every changed task is announced. Arguments may
 * come from anywhere and are checked here.
 */
export interface ReviewItems {
  list(taskId: string): ReviewItem[]
  get(itemId: string): ReviewItem | undefined
  create(input: NewReviewItem): ReviewItem
  updateBody(taskId: string, itemId: string, body: string): ReviewItem
  remove(taskId: string, itemIds: readonly string[]): void

  /** Adds items to the next prompt of a session. For one that was sent already, its last prompt must be named. */
  attach(taskId: string, itemIds: readonly string[], sessionId: string, reclaimPromptId?: string): void
  detach(taskId: string, itemIds: readonly string[]): void
  /**
   * Notes that a prompt with these items is being sent. Answers a function that ends this, unless `markSent` or
   * `revertSend` has done so.
   */
  beginSend(sessionId: string, itemIds: readonly string[], promptId: string): () => void
  markSent(sessionId: string, itemIds: readonly string[], promptId: string | null): void
  /** Notes that the prompt wasn't sent after all. */
  revertSend(sessionId: string, promptId: string): void
  /** Detaches items from sessions that will never get another prompt. */
  sweepRetiredAttachments(isLive: (sessionId: string) => boolean): void

  /** Moves comments to another task when that gets their worktree. */
  followWorktrees(): void

  /** Resolves items. Without a session, the person does so. */
  resolve(taskId: string, itemIds: readonly string[], sessionId?: string | null): void
  reopen(taskId: string, itemIds: readonly string[]): void
  /** Adds a reply. A prompt adds at most one for each session. */
  addReply(reply: NewReply): ReviewItem
  markRead(taskId: string, itemIds: readonly string[], upTo: number): void
  /** Marks the newest reply of an agent as unread. */
  markUnread(taskId: string, itemId: string): void
}

type Delivery = ReviewItem['delivery']

export function createReviewItems({
  db,
  events,
  now = Date.now,
}: {
  db: AppDatabase
  events: BackendEventEmitter
  now?: () => number
}): ReviewItems {
  /** The items of prompts that are being sent, by the prompt's id, while it isn't known whether they arrive. */
  const sending = new Map<string, { sessionId: string; itemIds: ReadonlySet<string> }>()

  // If two prompts hold the same item, the one whose entry is older in the map answers.
  const sendOf = (itemId: string) => sending.values().find(({ itemIds }) => itemIds.has(itemId))

  // Sends and replies are fetched for all rows at once and grouped by item, so a longer list
  // doesn't need more database calls.
  function read(rows: readonly ReviewItemRow[]): ReviewItem[] {
    if (rows.length === 0) return []
    const ids = rows.map(({ id }) => id)
    const sends = Map.groupBy(db.listReviewItemSends(ids), (send) => send.item_id)
    const replies = Map.groupBy(db.listReviewItemReplies(ids), (reply) => reply.item_id)
    return rows.map((row) =>
      toReviewItem({
        row,
        sends: sends.get(row.id) ?? [],
        replies: replies.get(row.id) ?? [],
        sendingSessionId: sendOf(row.id)?.sessionId ?? null,
      }),
    )
  }

  const get = (itemId: string) => read(db.getReviewItemRows([itemId]))[0]
  // Ids that are unknown or belong to another task drop out silently, whereas `requireItem` throws
  // for them.
  const chosen = (taskId: string, itemIds: readonly string[]) =>
    read(db.getReviewItemRows(readIds(itemIds))).filter((item) => item.taskId === taskId)

  function requireItem(taskId: string, itemId: string): ReviewItem {
    const item = get(itemId)
    if (item?.taskId !== taskId) throw new ReviewItemNotFoundError(itemId)
    return item
  }

  // Runs the work in one transaction and hands it a `touch` that collects task ids. The set merges
  // repeats, so three changed items of one task lead to one event. If the work throws, the hook
  // isn't registered and no event goes out.
  function change<Answer>(work: (touch: (item: Pick<ReviewItem, 'taskId'>) => void) => Answer): Answer {
    const touched = new Set<string>()
    return db.transaction(() => {
      const answer = work(({ taskId }) => void touched.add(taskId))
      db.afterCommit(() => touched.forEach((taskId) => events.emit('review-items-changed', { taskId })))
      return answer
    })
  }

  const deliver = (id: string, delivery: Delivery) => db.updateReviewItemFields(id, deliveryColumns(delivery))

  /** Removes an item from the prompt for which it waits. Context is deleted, since it exists only for its prompt. */
  function free({ id, kind, sends }: ReviewItem): void {
    // Context that was sent before is kept and returns to the state of its last send.
    if (kind === 'context' && sends.length === 0) db.deleteReviewItems([id])
    else deliver(id, deliveryBefore(sends))
  }

  /** Notes that a prompt is no longer being sent, and answers its items. */
  function endSend(promptId: string | null, touch: (item: ReviewItem) => void): readonly string[] {
    // A prompt id that is null, unknown or already ended gives an empty list, so a second call
    // touches nothing.
    const ids = [...((promptId !== null && sending.get(promptId)?.itemIds) || [])]
    if (promptId !== null) sending.delete(promptId)
    read(db.getReviewItemRows(ids)).forEach(touch)
    return ids
  }

  // A null resolution reopens the items by clearing both columns.
  function setResolved(taskId: string, itemIds: readonly string[], resolution: Resolution | null): void {
    change((touch) => {
      for (const item of chosen(taskId, itemIds)) {
        // When the person resolves, the read mark is set to the same moment, so earlier replies
        // count as read. For a session, and when reopening, the spread adds nothing and the mark
        // stays.
        db.updateReviewItemFields(item.id, {
          resolved_at: resolution?.at ?? null,
          resolved_by_session_id: resolution?.sessionId ?? null,
          ...(resolution?.sessionId === null && { replies_seen_at: resolution.at }),
        })
        // `attach` refuses resolved comments, so one that already waits for a prompt must leave it
        // here. Being a comment, it is never deleted by `free`.
        if (resolution && item.kind === 'comment' && item.delivery.state === 'attached') free(item)
        touch(item)
      }
    })
  }

  return {
    list: (taskId) => read(db.listReviewItemRows(taskId)),
    get,
    create: (input) =>
      change((touch) => {
        const item = readNewReviewItem(input)
        const note = item.note && db.findNoteHead(item.note.noteId)
        // For a note that doesn't exist, `note` is undefined and the comparison of task ids fails
        // as well.
        if (item.note && (note?.taskId !== item.taskId || note.deleted))
          throw new ReviewItemInvalidError('unknown note')
        // This check comes before the text is stored, so a repeated id can't replace the text of
        // the existing item.
        if (!db.insertReviewItem(newItemRow(item, now()))) throw new ReviewItemInvalidError('id exists')
        if (item.text !== undefined) db.setReviewItemText(item.id, deflateRawSync(item.text))
        touch(item)
        return get(item.id)!
      }),
    updateBody(taskId, itemId, body) {
      if (typeof body !== 'string') throw new ReviewItemInvalidError('malformed body')
      if (body.length > maxBodyLength) throw new ReviewItemInvalidError('body too long')
      return change((touch) => {
        const item = requireItem(taskId, itemId)
        // One recorded send is enough to fix the body, even if the item has been attached again
        // since.
        if (item.sends.length > 0 || item.sending) throw new ReviewItemReadOnlyError(itemId)
        db.updateReviewItemFields(itemId, { body, updated_at: now() })
        touch(item)
        return get(itemId)!
      })
    },
    remove: (taskId, itemIds) =>
      change((touch) => {
        // Read before the deletion, because afterwards no row would tell which tasks to announce.
        const items = chosen(taskId, itemIds)
        db.deleteReviewItems(items.map(({ id }) => id))
        items.forEach(touch)
      }),

    attach(taskId, itemIds, sessionId, reclaimPromptId) {
      if (typeof sessionId !== 'string' || sessionId === '') throw new ReviewItemInvalidError('malformed session')
      if (reclaimPromptId != null && typeof reclaimPromptId !== 'string') {
        throw new ReviewItemInvalidError('malformed prompt to reclaim from')
      }
      change((touch) => {
        const items = chosen(taskId, itemIds)
        // One resolved comment rejects the whole call before anything is written. Resolved context
        // passes.
        if (items.some(({ kind, resolvedAt }) => kind === 'comment' && resolvedAt !== null)) {
          throw new ReviewItemInvalidError('a resolved comment cannot go in a prompt')
        }
        for (const item of items) {
          const lastPromptId = item.sends.at(-1)?.promptId ?? null
          // After sends p1 and p2, naming p2 releases the item, while p1 or no id leaves it held.
          // Without the null check, a null argument would match a send that has no prompt id.
          const isHeld = item.delivery.state === 'sent' && (lastPromptId === null || lastPromptId !== reclaimPromptId)
          // Held items are skipped without an error. An item that is merely attached to another
          // session isn't held, so it moves to the new one.
          if (item.sending || isHeld) continue
          const delivery = deliveryColumns({ state: 'attached', sessionId })
          db.updateReviewItemFields(item.id, { ...delivery, updated_at: now() })
          touch(item)
        }
      })
    },
    detach: (taskId, itemIds) =>
      change((touch) => {
        for (const item of chosen(taskId, itemIds)) {
          if (item.delivery.state !== 'attached' || item.sending) continue
          free(item)
          touch(item)
        }
      }),
    beginSend(sessionId, itemIds, promptId) {
      change((touch) => {
        const items = read(db.getReviewItemRows(readIds(itemIds))).filter((item) => mayGoWith(item, sessionId))
        // Only the map records this; the stored delivery stays as it is, and the entry doesn't
        // outlast the process.
        sending.set(promptId, { sessionId, itemIds: new Set(items.map(({ id }) => id)) })
        items.forEach(touch)
      })
      return () => void change((touch) => endSend(promptId, touch))
    },
    markSent: (sessionId, itemIds, promptId) =>
      change((touch) => {
        // This also announces items that were held for the prompt but aren't among `itemIds`.
        endSend(promptId, touch)
        for (const item of read(db.getReviewItemRows(readIds(itemIds)))) {
          // An item that was attached again after p1 may go with this session, so a repeated
          // report of p1 is caught by its recorded send. Sends without a prompt id can't be told
          // apart and aren't caught.
          const isMarked = promptId !== null && item.sends.some((send) => send.promptId === promptId)
          if (!mayGoWith(item, sessionId) || isMarked) continue
          db.insertReviewItemSend({ item_id: item.id, session_id: sessionId, prompt_id: promptId, sent_at: now() })
          deliver(item.id, { state: 'sent', sessionId })
          touch(item)
        }
      }),
    revertSend: (sessionId, promptId) =>
      change((touch) => {
        // The map knows the items if the prompt was still being sent, and the recorded sends know
        // them if it was already marked.
        const ids = new Set([...endSend(promptId, touch), ...db.listReviewItemIdsForPrompt(promptId)])
        // Items that lose a reply are announced even if the loop below skips them.
        read(db.getReviewItemRows(db.deleteReviewItemRepliesForPrompt(sessionId, promptId))).forEach(touch)
        for (const item of read(db.getReviewItemRows([...ids]))) {
          const { id, delivery, resolvedAt, sends } = item
          const last = sends.at(-1)
          const isOfThis = last?.promptId === promptId && last.sessionId === sessionId
          // Only the newest send can be undone, and only while the item is still in the state it
          // led to. An item attached or sent again since then keeps its delivery.
          if (!isOfThis || delivery.state !== 'sent' || delivery.sessionId !== sessionId) continue
          db.deleteReviewItemSend(id, promptId)
          // An open item waits for the session again. A resolved one returns to the state before
          // this send: with p1 and p2, undoing p2 gives sent with the session of p1; with p2
          // alone, it gives unsent.
          deliver(id, resolvedAt === null ? { state: 'attached', sessionId } : deliveryBefore(sends.slice(0, -1)))
          touch(item)
        }
      }),
    sweepRetiredAttachments: (isLive) =>
      change((touch) => {
        for (const item of read(db.listAttachedReviewItemRows())) {
          if (item.sending || item.delivery.state !== 'attached' || isLive(item.delivery.sessionId)) continue
          // For context that was never sent, this means deletion.
          free(item)
          touch(item)
        }
      }),

    followWorktrees() {
      const strays = db.listStrayReviewItems()
      if (strays.length === 0) return
      change((touch) => {
        for (const { id, taskId, worktreeId, holderId } of strays) {
          db.moveReviewItem(id, holderId, `${holderId}:${worktreeId}`)
          // Both tasks are announced, since the item leaves one list and enters the other.
          touch({ taskId })
          touch({ taskId: holderId })
        }
      })
    },

    resolve: (taskId, itemIds, sessionId = null) => setResolved(taskId, itemIds, { at: now(), sessionId }),
    reopen: (taskId, itemIds) => setResolved(taskId, itemIds, null),
    addReply({ taskId, itemId, author, sessionId, promptId, body, seenUpTo }) {
      if (typeof body !== 'string') throw new ReviewItemInvalidError('malformed reply')
      if (body.trim() === '') throw new ReviewItemInvalidError('empty reply')
      if (body.length > maxBodyLength) throw new ReviewItemInvalidError('body too long')
      return change((touch) => {
        const item = requireItem(taskId, itemId)
        if (item.kind !== 'comment') throw new ReviewItemInvalidError('only a comment has replies')
        const isThere = item.replies.some((reply) => reply.sessionId === sessionId && reply.promptId === promptId)
        // A repeated call gets the item as it stands, with neither a write nor an event.
        if (promptId !== null && isThere) return item
        db.insertReviewItemReply({
          id: randomUUID(),
          item_id: itemId,
          author,
          session_id: sessionId,
          prompt_id: promptId,
          body,
          created_at: now(),
        })
        if (author === 'user' && seenUpTo != null) raiseReadMark(item, seenUpTo)
        touch(item)
        return get(itemId)!
      })
    },
    markRead(taskId, itemIds, upTo) {
      if (!Number.isFinite(upTo)) throw new ReviewItemInvalidError('malformed read mark')
      change((touch) => {
        for (const item of chosen(taskId, itemIds)) {
          // With a mark of 500 and `upTo` at 800, an agent's reply at 700 is news, but one at 900
          // isn't, as the reader hadn't got that far. Without a mark, every agent reply up to
          // `upTo` is.
          const isNews = ({ author, createdAt }: ReviewReply) =>
            author === 'agent' && createdAt > (item.repliesSeenAt ?? -Infinity) && createdAt <= upTo
          // Without news there is no write and no event, so repeated calls stay quiet.
          if (!item.replies.some(isNews)) continue
          raiseReadMark(item, upTo)
          touch(item)
        }
      })
    },
    markUnread: (taskId, itemId) =>
      change((touch) => {
        const item = requireItem(taskId, itemId)
        const latest = item.replies.findLast(({ author }) => author === 'agent')
        if (!latest || (item.repliesSeenAt ?? -Infinity) < latest.createdAt) return
        // A reply is unread when it is later than the mark, so one millisecond is enough. With the
        // newest at 900 the mark becomes 899, and a reply at 700 stays read.
        db.updateReviewItemFields(itemId, { replies_seen_at: latest.createdAt - 1 })
        touch(item)
      }),
  }

  function raiseReadMark({ id, repliesSeenAt }: ReviewItem, upTo: number): void {
    // The mark never moves back here: at 900, an `upTo` of 700 changes nothing. Fractions are cut
    // off, so 950.7 gives 950.
    db.updateReviewItemFields(id, { replies_seen_at: Math.max(repliesSeenAt ?? 0, Math.floor(upTo)) })
  }
}

interface Resolution {
  at: number
  /** The session that resolved the items; null for the person. */
  sessionId: string | null
}

/**
 * An item that was sent can't go along again until `attach` has brought it back.
 */
const mayGoWith = ({ delivery }: ReviewItem, sessionId: string) =>
  delivery.state === 'unsent' || (delivery.state === 'attached' && delivery.sessionId === sessionId)

/** The delivery state of an item that waits for no prompt. */
function deliveryBefore(sends: ReviewItem['sends']): Delivery {
  // The sends must be in the order of sending, since the last one decides.
  const last = sends.at(-1)
  return last ? { state: 'sent', sessionId: last.sessionId } : { state: 'unsent' }
}

function readIds(ids: readonly string[]): string[] {
  // Types don't bind callers at run time, hence the check. Repeats are dropped and the order is
  // kept, so a, b, a gives a, b and no item is handled twice.
  if (!Array.isArray(ids) || !ids.every((id) => typeof id === 'string')) {
    throw new ReviewItemInvalidError('malformed item ids')
  }
  return [...new Set(ids)]
}
