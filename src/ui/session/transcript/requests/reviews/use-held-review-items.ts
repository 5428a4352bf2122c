import { useQuery } from '@tanstack/react-query'
import { useCallback, useMemo, useState } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { reviewItemsQuery } from './review-items.ts'

type Ids = ReadonlySet<string>

export const holdIds = (held: Ids, ids: readonly string[]): Ids =>
  ids.every((id) => held.has(id)) ? held : new Set([...held, ...ids])

export const releaseIds = (held: Ids, ids: readonly string[]): Ids =>
  ids.some((id) => held.has(id)) ? held.difference(new Set(ids)) : held

export type HeldReviewItems = ReturnType<typeof useHeldReviewItems>

/**
 * The comments for the session's next prompt. Comments that are being sent are held: the composer hides them, and shows
 * them again when the send fails.
 */
export function useHeldReviewItems(taskId: string, sessionId: string) {
  const { data } = useQuery(reviewItemsQuery(useBackendClient(), taskId))
  const attached = useMemo(() => (data ?? []).filter((item) => isAttachedTo(item, sessionId)), [data, sessionId])
  const [held, setHeld] = useState<Ids>(() => new Set())
  // Comments that were sent are no longer attached. They are forgotten here, so that they show when attached anew.
  const gone = [...held].filter((id) => !attached.some((item) => item.id === id))
  if (gone.length > 0) setHeld(releaseIds(held, gone))

  const items = useMemo(() => attached.filter(({ id, sending }) => !held.has(id) && !sending), [attached, held])
  const hold = useCallback((ids: readonly string[]) => setHeld((before) => holdIds(before, ids)), [])
  const release = useCallback((ids: readonly string[]) => setHeld((before) => releaseIds(before, ids)), [])
  /** The comments that were sent with these prompts. */
  const listSentWith = useCallback(
    (promptIds: readonly string[]) =>
      (data ?? []).filter(({ resolvedAt, sends }) => {
        const promptId = sends.at(-1)?.promptId
        return resolvedAt === null && promptId != null && promptIds.includes(promptId)
      }),
    [data],
  )
  return { attached, items, hold, release, listSentWith }
}

const isAttachedTo = ({ delivery }: ReviewItem, sessionId: string) =>
  delivery.state === 'attached' && delivery.sessionId === sessionId
