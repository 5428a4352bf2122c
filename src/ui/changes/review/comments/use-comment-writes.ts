import { useQueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { NewReviewItem, ReviewItem } from '#common/reviews/review-item.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { isDefiniteRefusal } from '#ui/foundation/client/errors.ts'
import { mergeEdits } from '#ui/foundation/drafts/merge-texts.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { CommentHome } from '#ui/work/git/comment-home.ts'
import type { CommentDraft } from '../comment-placement.ts'
import { commentHomes } from './comment-homes.ts'
import { commentTexts } from './comment-texts.ts'
import { tellSaveFailure, type CommentDelivery } from './use-comment-delivery.ts'

/** `queue`: it waits for the session's next prompt. `send`: it goes at once. */
export type SubmitMode = 'queue' | 'send'

export interface CommentWrites {
  /** Writes the open comment of a place. A blank one sends only its lines along. */
  submit: (draft: CommentDraft, body: string, mode: SubmitMode) => Promise<void>
  /** `from` is what the person has changed into `body`. Answers whether it was saved. */
  updateBody: (item: ReviewItem, from: string, body: string) => Promise<boolean>
  remove: (items: readonly ReviewItem[]) => Promise<void>
  resolve: (items: readonly ReviewItem[]) => Promise<void>
  reopen: (items: readonly ReviewItem[]) => Promise<void>
  /** Answers up to this time count as read. */
  markRead: (items: readonly ReviewItem[], upTo: number) => Promise<void>
  markUnread: (item: ReviewItem) => Promise<void>
}

export function useCommentWrites(home: CommentHome, delivery: CommentDelivery): CommentWrites {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  return useMemo(() => {
    const keyOf = (taskId: string) => queryKeys.reviewItems(taskId)
    const changeSaved = async (taskId: string, change: (items: readonly ReviewItem[]) => readonly ReviewItem[]) => {
      // A read that is under way would bring back what was there before.
      await queryClient.cancelQueries({ queryKey: keyOf(taskId) })
      queryClient.setQueryData<readonly ReviewItem[]>(keyOf(taskId), (items) => items && change(items))
    }
    const replace = (saved: ReviewItem) =>
      changeSaved(saved.taskId, (items) => [...items.filter(({ id }) => id !== saved.id), saved])

    /** Tells of a failure, and shows again what the back end has. */
    async function run(items: readonly ReviewItem[], work: (taskId: string, ids: string[]) => Promise<unknown>) {
      const [first] = items
      if (!first) return false
      try {
        await work(
          first.taskId,
          items.map(({ id }) => id),
        )
        return true
      } catch (err) {
        tellSaveFailure(err)
        return false
      } finally {
        void queryClient.invalidateQueries({ queryKey: keyOf(first.taskId) })
      }
    }

    async function create(draft: CommentDraft, body: string, mode: SubmitMode): Promise<void> {
      if (home.kind !== 'home') return
      const { storeKey, taskId, worktreeId, root = null, originSessionId = null } = home
      const kind = body.trim() === '' ? 'context' : 'comment'
      const session = delivery.target.kind === 'session' ? delivery.target.option : undefined
      // Lines without a word of the person's own are nothing without a prompt to go with.
      const attachTo = mode === 'queue' || kind === 'context' ? session : undefined
      if (kind === 'context' && !attachTo) return
      const { note, seen, ...place } = draft
      const input: NewReviewItem = {
        ...place,
        ...seen,
        ...(note && { note }),
        id: crypto.randomUUID(),
        taskId,
        kind,
        homeKey: storeKey,
        worktreeId,
        root,
        body: body.trim(),
        originSessionId,
        ...(attachTo && { attachTo: attachTo.id }),
      }
      const now = Date.now()
      commentHomes.insert({
        ...withoutExtras(input),
        ...place,
        delivery: attachTo ? { state: 'attached', sessionId: attachTo.id } : { state: 'unsent' },
        sends: [],
        replies: [],
        resolvedAt: null,
        resolvedBySessionId: null,
        repliesSeenAt: null,
        sending: false,
        sendingSessionId: null,
        createdAt: now,
        updatedAt: now,
      })
      commentHomes.discardDraft(storeKey)
      let saved: ReviewItem
      try {
        saved = await app.createReviewItem(input).catch(async (err: unknown) => {
          // The answer was lost, and the comment may be there all the same.
          const found = isDefiniteRefusal(err) ? [] : await app.listReviewItems(taskId)
          const stored = found.find(({ id }) => id === input.id)
          if (stored) return stored
          throw err
        })
        await replace(saved)
        commentHomes.withdraw(input.id)
      } catch (err) {
        commentHomes.withdraw(input.id)
        // What the person began meanwhile stays: then they get these words from the notice.
        const isFree = !commentHomes.draftOf(storeKey) || commentHomes.isDraftEmpty(storeKey)
        if (isFree) {
          commentHomes.setDraft(storeKey, draft)
          commentTexts.set(`draft:${storeKey}`, body)
        }
        tellSaveFailure(err, isFree ? undefined : body)
        return
      }
      if (mode === 'send') await delivery.sendNow([saved])
      else if (attachTo) delivery.announceQueued(attachTo)
    }

    return {
      submit: create,
      async updateBody(item, from, body) {
        return run([item], async (taskId) => {
          // Another window may have changed the same comment meanwhile, and its words stay too.
          const stored = (await app.listReviewItems(taskId)).find(({ id }) => id === item.id)
          const both = mergeEdits(from, stored?.body ?? from, body)
          await replace(await app.updateReviewItemBody(taskId, item.id, both))
        })
      },
      async remove(items) {
        const ids = new Set(items.map(({ id }) => id))
        if (items[0]) await changeSaved(items[0].taskId, (all) => all.filter(({ id }) => !ids.has(id)))
        const isDone = await run(items, (taskId, itemIds) => app.deleteReviewItems(taskId, itemIds))
        if (!isDone) return
        // Nothing shows them any more, and the page would ask about them when it closes.
        for (const id of ids) {
          commentTexts.set(`reply:${id}`, undefined)
          commentTexts.set(`edit:${id}`, undefined)
        }
        announceText(translate('changesOverlay.commentDeletedAnnounce'))
      },
      async resolve(items) {
        const isDone = await run(items, (taskId, ids) => app.resolveReviewItems(taskId, ids))
        if (isDone) announceText(translate('changesOverlay.commentResolvedAnnounce'))
      },
      async reopen(items) {
        const isDone = await run(items, (taskId, ids) => app.reopenReviewItems(taskId, ids))
        if (isDone) announceText(translate('changesOverlay.commentReopenedAnnounce'))
      },
      async markRead(items, upTo) {
        await run(items, (taskId, ids) => app.markReviewItemsRead(taskId, ids, upTo))
      },
      async markUnread(item) {
        const isDone = await run([item], (taskId) => app.markReviewItemUnread(taskId, item.id))
        if (isDone) announceText(translate('changesOverlay.commentMarkedUnreadAnnounce'))
      },
    }
  }, [app, queryClient, home, delivery])
}

const withoutExtras = ({ attachTo: _attachTo, text: _text, ...item }: NewReviewItem) => item
