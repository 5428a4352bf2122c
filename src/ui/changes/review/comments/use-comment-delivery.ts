import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { isDefiniteRefusal } from '#ui/foundation/client/errors.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { holdWorkUnderWay } from '#ui/foundation/unsaved-work.ts'
import { useTaskSessions } from '#ui/session/data/roster.ts'
import { hasArrivedAnyway } from '#ui/session/transcript/requests/reviews/arrived-anyway.ts'
import type { CommentHome } from '#ui/work/git/comment-home.ts'
import { chooseQuoteTarget, quoteTargetOption } from '#ui/session/transcript/requests/reviews/quote-target.ts'
import { reviewItemsQuery } from '#ui/session/transcript/requests/reviews/review-items.ts'
import { buildReviewPrompt } from '#ui/session/transcript/requests/reviews/review-prompt.ts'
import { useCommentPlaces, type CommentPlaces } from './comment-places.ts'
import type { CommentTarget, SessionCandidate } from './comment-status.ts'

/** How comments reach an agent from the place of a view. */
export interface CommentDelivery {
  target: CommentTarget
  /** The task's sessions. */
  candidates: readonly SessionCandidate[]
  choose: (sessionId: string) => void
  /** Sends the comments with the next prompt of the target's session. Answers whether that succeeded. */
  queue: (items: readonly ReviewItem[]) => Promise<boolean>
  unqueue: (items: readonly ReviewItem[]) => Promise<boolean>
  /** Where no session is live, opens the composer of the next one with the comments in it. */
  sendNow: (items: readonly ReviewItem[]) => Promise<void>
  announceQueued: (session: SessionCandidate) => void
  openSession: CommentPlaces['openSession']
}

export interface DeliveryOptions {
  home: CommentHome
  /** Closes what lies over the page, before the person is led elsewhere. */
  closeView?: (() => void) | undefined
}

/** The sessions that people chose, by home: all views of a place send to the same one. */
const chosenSessions = createPageValue<ReadonlyMap<string, string>>(new Map())
/** The sessions beside which people look at a place, by home. Comments go there unless another one was chosen. */
const shownSessions = createPageValue<ReadonlyMap<string, string>>(new Map())

/** `storeKey`: of a comment home; that of a worktree is its resource id. */
export const noteShownSession = (storeKey: string, sessionId: string): void =>
  shownSessions.set(new Map(shownSessions.read()).set(storeKey, sessionId))

/** The comments that are on their way from this page. */
const sending = new Set<string>()
const noCandidates: readonly SessionCandidate[] = []

export function useCommentDelivery({ home, closeView }: DeliveryOptions): CommentDelivery {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const places = useCommentPlaces(closeView)
  const { taskId, worktreeId, storeKey, originSessionId } =
    home.kind === 'home' ? home : { taskId: '', worktreeId: '', storeKey: '', originSessionId: undefined }
  const chosenSessionId = usePageValue(chosenSessions).get(storeKey)
  const shownSessionId = usePageValue(shownSessions).get(storeKey)
  const { data: sessions } = useTaskSessions(taskId || undefined)
  const { data: agents } = useQuery(agentsQuery(client))

  const { candidates, target } = useMemo(() => {
    const options = sessions?.flatMap((session) => quoteTargetOption(session, agents ?? []) ?? [])
    const shown = options?.find(({ id }) => id === shownSessionId)
    return {
      candidates: options ?? noCandidates,
      target: chooseQuoteTarget({ taskId, worktreeId, options, originSessionId, shown, chosenSessionId }),
    }
  }, [sessions, agents, taskId, worktreeId, originSessionId, shownSessionId, chosenSessionId])

  return useMemo(() => {
    const { app } = client
    const idsOf = (items: readonly ReviewItem[]) => items.map(({ id }) => id)
    const sessionId = target.kind === 'session' ? target.option.id : undefined

    async function save(work: () => Promise<unknown>): Promise<boolean> {
      try {
        await work()
        return true
      } catch (err) {
        tellSaveFailure(err)
        return false
      } finally {
        void queryClient.invalidateQueries(reviewItemsQuery(client, taskId))
      }
    }

    return {
      target,
      candidates,
      choose: (chosen) => chosenSessions.set(new Map(chosenSessions.read()).set(storeKey, chosen)),
      queue: async (items) =>
        sessionId !== undefined && save(() => app.attachReviewItems(taskId, idsOf(items), sessionId)),
      unqueue: (items) => save(() => app.detachReviewItems(taskId, idsOf(items))),
      async sendNow(items) {
        if (items.some(({ id }) => sending.has(id))) {
          toast.info({ id: 'comments-sending', title: translate('changesOverlay.commentsAlreadySending') })
          return
        }
        if (target.kind === 'start') return places.startSessionWith(taskId, items).catch(tellSendFailure)
        if (target.kind !== 'session') return
        for (const { id } of items) sending.add(id)
        try {
          if (!(await sendComments(client, target.option, items))) return
          announceText(translate('changesOverlay.commentsSentAnnounce', { count: items.length }))
        } finally {
          for (const { id } of items) sending.delete(id)
          void queryClient.invalidateQueries(reviewItemsQuery(client, taskId))
        }
      },
      announceQueued: ({ label }) => announceText(translate('changesOverlay.commentQueuedAnnounce', { name: label })),
      openSession: places.openSession,
    }
  }, [client, queryClient, places, target, candidates, storeKey, taskId])
}

/** `lostText`: what the person wrote, where no view has it any more. */
export function tellSaveFailure(error: unknown, lostText?: string): void {
  toast.error({
    id: `comment-save-failed${lostText === undefined ? '' : `:${crypto.randomUUID()}`}`,
    title: translate('changesOverlay.reviewItemSaveFailed'),
    cause: error,
    ...(lostText !== undefined && { showCopy: true, copyPayload: lostText, holdsWork: true }),
  })
}

const tellSendFailure = (err: unknown): void =>
  void toast.error({
    id: 'comments-send-failed',
    title: translate('changesOverlay.sendCommentsFailed', { reason: errorMessage(err) }),
    message: null,
    cause: err,
  })

/** The ids of prompts that got no answer, by session and words. They may have arrived, so they keep their ids. */
const unanswered = new Map<string, string>()

/** A prompt of comments alone. Answers whether it was sent; when it wasn't, the person knows. */
async function sendComments(
  { agent, app }: Pick<BackendClient, 'agent' | 'app'>,
  session: SessionCandidate,
  items: readonly ReviewItem[],
): Promise<boolean> {
  const { prompt, reviewItemIds } = buildReviewPrompt('', items, session.worktreePath)
  const content = JSON.stringify([session.id, prompt])
  const isListed = (listed: readonly ReviewItem[], id: string) =>
    listed.some(({ sends }) => sends.some((send) => send.promptId === id))
  const earlierId = unanswered.get(content)
  unanswered.delete(content)
  // What is known to have arrived is sent once more on purpose.
  const promptId = earlierId === undefined || isListed(items, earlierId) ? crypto.randomUUID() : earlierId
  const taskId = items[0]?.taskId ?? ''
  const hasArrived = async () => isListed(await app.listReviewItems(taskId), promptId)
  // What waits for another session's prompt would not count as sent.
  const elsewhere = items.filter(({ delivery }) => delivery.state === 'attached' && delivery.sessionId !== session.id)
  const release = holdWorkUnderWay()
  try {
    if (elsewhere.length > 0) {
      await app.attachReviewItems(
        taskId,
        elsewhere.map(({ id }) => id),
        session.id,
      )
    }
    await agent.sendPrompt(session.id, prompt, undefined, promptId, reviewItemIds)
    return true
  } catch (err) {
    if (await hasArrivedAnyway(err, hasArrived)) return true
    if (!isDefiniteRefusal(err)) unanswered.set(content, promptId)
    tellSendFailure(err)
    return false
  } finally {
    release()
  }
}
