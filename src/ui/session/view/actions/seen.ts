import { useEffect, useEffectEvent, useRef, type RefObject } from 'react'
import { requestNoticeKey } from '#common/attention/notice-rule.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useWindowAttended } from '#ui/foundation/page-attention.ts'
import { hasUnreadReply } from '../status/session-facts.ts'
import { useSessionAction } from './session-action.ts'

/** How many visible views each session has. */
const viewed = new Map<string, number>()

/** Whether the person is looking at a session, so that they need no notification of it. */
export const isSessionViewed = (sessionId: string): boolean => viewed.has(sessionId)

function registerView(sessionId: string): () => void {
  // The session's request is in front of the person now, so its notice goes.
  toast.dismiss(requestNoticeKey(sessionId))
  viewed.set(sessionId, (viewed.get(sessionId) ?? 0) + 1)
  return () => {
    const left = (viewed.get(sessionId) ?? 1) - 1
    if (left > 0) viewed.set(sessionId, left)
    else viewed.delete(sessionId)
  }
}

/**
 * For a list that shows a session's request with its answers: while these are visible, no notification repeats the
 * request.
 */
export function useRequestInSight(sessionId: string | undefined, answers: RefObject<HTMLElement | null>): void {
  const isAttended = useWindowAttended()
  useEffect(() => {
    const { current } = answers
    if (!isAttended || sessionId === undefined || !current) return undefined
    let unregister: (() => void) | undefined
    const observer = new IntersectionObserver((entries) => {
      unregister?.()
      unregister = entries.at(-1)?.isIntersecting ? registerView(sessionId) : undefined
    })
    observer.observe(current)
    return () => {
      observer.disconnect()
      unregister?.()
    }
  }, [isAttended, sessionId, answers])
}

export const useMarkSessionRead = () =>
  useSessionAction((agent, { sessionId }: { sessionId: string }) => agent.markSessionRead(sessionId))

/** Marks a session as unread. However many are marked at once, one notice reports failures. */
export const useMarkSessionUnread = () =>
  useSessionAction((agent, { sessionId }: { sessionId: string }) => agent.markSessionUnread(sessionId), {
    failed: 'session.markUnreadFailed',
    toastId: () => 'mark-unread-failed',
  })

/**
 * Marks a session as read while the person looks at it. `onOpened` is called when it becomes visible, or replaces
 * another session.
 */
export function useSessionSeenEffect(
  session: SessionRecord,
  isShown: boolean,
  { onOpened, isOpen = isShown }: { onOpened?: (sessionId: string) => void; isOpen?: boolean } = {},
): void {
  const { id, lastReceivedAt } = session
  const { events } = useBackendClient()
  const isAttended = useWindowAttended()
  const { isPending, mutate } = useMarkSessionRead()
  const needsMark = isShown && hasUnreadReply(session)
  const openedId = useRef<string>(undefined)
  const opened = useEffectEvent(() => onOpened?.(id))

  useEffect(() => (isAttended && isShown ? registerView(id) : undefined), [isAttended, isShown, id])
  useEffect(() => {
    if (isOpen && openedId.current !== id) opened()
    openedId.current = isOpen ? id : undefined
  }, [isOpen, id])
  /** The last reply that was marked as read. A reply that arrives during a request is marked after it. */
  const marked = useRef<string>(undefined)
  const mark = useEffectEvent(() => {
    const reply = isAttended && needsMark ? `${id} ${lastReceivedAt}` : undefined
    if (reply !== undefined && (isPending || reply === marked.current)) return
    marked.current = reply
    if (reply !== undefined) mutate({ sessionId: id })
  })
  useEffect(() => mark(), [isAttended, needsMark, isPending, id, lastReceivedAt])
  // A mark that was sent while the back end was out of reach is sent again.
  useEffect(
    () =>
      events.onReconnect?.(() => {
        marked.current = undefined
        mark()
      }),
    [events],
  )
}
