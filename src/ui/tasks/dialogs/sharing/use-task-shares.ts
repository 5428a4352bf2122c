/*
 * Two hooks over the backend's task shares: one reads the list of shares and narrows it to one
 * task, the other creates and revokes shares and keeps the outcome in local state. The second
 * leaves the cached list alone, so `created` and `stopped` tell a view what its own operations
 * changed. An operation takes a number at its start and compares it after the await, before it
 * writes any state.
 */
import { useQuery } from '@tanstack/react-query'
import { useRef, useState } from 'react'
import type { TaskShareReference } from '#common/sharing/share-link.ts'
import type { CreatedTaskShare, CreateTaskShareRequest } from '#common/sharing/task-share.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { shareErrorText } from './share-error-text.ts'

/** The links that lead to snapshots of a task. */
export function useTaskShareLinks(taskId: string) {
  const { app } = useBackendClient()
  const { data } = useQuery({
    queryKey: queryKeys.taskShares(),
    queryFn: () => app.listTaskShares(),
    // The query key holds no task id, so callers for different tasks share one cached list and
    // filter it for themselves.
    select: (shares) => shares.filter((share) => share.taskId === taskId),
  })
  // `data` is undefined until the first answer, so `loaded` tells an empty list from one that
  // hasn't arrived.
  return { links: data ?? [], loaded: data !== undefined }
}

/** Makes links and stops them, one at a time. Only the latest operation changes what is seen. */
export function useShareOperations() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const latest = useRef(0)
  const [pending, setPending] = useState<'create' | 'revoke' | null>(null)
  const [error, setError] = useState('')
  const [created, setCreated] = useState<CreatedTaskShare | null>(null)
  const [stopped, setStopped] = useState<ReadonlySet<string>>(new Set())

  function begin(operation: 'create' | 'revoke'): () => boolean {
    // The first operation gets 1, the next 2; from then on the check of the first answers false
    // and its result is dropped.
    const own = (latest.current += 1)
    setPending(operation)
    setError('')
    return () => latest.current === own
  }
  return {
    pending,
    error,
    created,
    stopped,
    /** Answers whether there is a link now. */
    create: async (request: CreateTaskShareRequest): Promise<boolean> => {
      if (pending) return false
      const isLatest = begin('create')
      try {
        const share = await app.createTaskShare(request)
        if (!isLatest()) return false
        setCreated(share)
        setPending(null)
        return true
      } catch (err) {
        if (isLatest()) {
          setError(shareErrorText(t, 'share', err))
          setPending(null)
        }
        return false
      }
    },
    stop: async (reference: TaskShareReference): Promise<void> => {
      if (pending) return
      const isLatest = begin('revoke')
      try {
        await app.revokeTaskShare(reference)
        if (!isLatest()) return
        setStopped((before) => before.union(new Set([reference.draftId])))
        // Takes the shown link away only if it leads to the draft just stopped; a link to another
        // draft stays.
        setCreated((shown) => (shown?.reference.draftId === reference.draftId ? null : shown))
      } catch (err) {
        if (isLatest()) setError(shareErrorText(t, 'stop', err))
      }
      if (isLatest()) setPending(null)
    },
  }
}
