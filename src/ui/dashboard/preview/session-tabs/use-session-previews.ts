import { useState } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import {
  readSessionPreviews,
  reduceSessionPreviewTabs,
  type SessionPreviewAction,
  type SessionTabSubject,
} from './session-tabs.ts'
import type { SessionPreviewTarget } from './session-target.ts'

const sessionPreviews = createStoredValue('sessionPreviews', readSessionPreviews)

const noTargets: ReadonlyMap<string, SessionPreviewTarget> = new Map()

/** The session tabs of a task that stands beside the list. The browser keeps them for the next page. */
export function useSessionPreviewTabs(itemId: string) {
  const entry = usePageValue(sessionPreviews)?.find(({ taskId }) => taskId === itemId)
  const [resolved, setResolved] = useState({ itemId, targets: noTargets })
  // What was seen of another item says nothing here.
  const targets = resolved.itemId === itemId ? resolved.targets : noTargets
  const reduce = (action: SessionPreviewAction) =>
    sessionPreviews.update((entries) => reduceSessionPreviewTabs(entries, action))
  const keep = (id: string, target: SessionPreviewTarget | undefined) => {
    if (targets.get(id) === target) return
    const next = new Map(targets)
    if (target) next.set(id, target)
    else next.delete(id)
    setResolved({ itemId, targets: next })
  }
  return {
    state: { tabs: entry?.tabs ?? [], activeId: entry?.activeId, targets },
    anyOpen: entry !== undefined,
    open: (taskId: string, id: string, target: SessionTabSubject) => reduce({ type: 'open', taskId, id, target }),
    close(taskId: string, id: string) {
      reduce({ type: 'close', taskId, id })
      keep(id, undefined)
    },
    activate: (taskId: string, id: string | undefined) => reduce({ type: 'activate', taskId, id }),
    /** Keeps what a tab shows, also when the lists don't have it any more. */
    resolve: (_taskId: string, id: string, target: SessionPreviewTarget) => keep(id, target),
  }
}

export type SessionPreviewTabs = ReturnType<typeof useSessionPreviewTabs>
