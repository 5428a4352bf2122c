import { use, useEffect, useEffectEvent, useSyncExternalStore, type DependencyList } from 'react'
import { ListenerSet } from '../client/event-hub.ts'
import { KeptViewContext, whileShown } from '../kept-view.ts'

export interface ShownNote {
  noteId: string
  section?: string
  comment?: string
}

/** What a pane of a task that is on screen can be asked to show. */
interface PaneRequests {
  session: { sessionId: string }
  terminal: { terminalId: string }
  note: ShownNote
  /** The key names the resource, not the task. */
  file: { line: number }
  /** What waits for the person in a session, whose id the key names. */
  request: { requestId: string }
  approval: { approvalId: string }
}

export type PaneKey<Kind extends keyof PaneRequests> = `${Kind}:${string}`
type PaneRequest<Kind extends keyof PaneRequests> = PaneRequests[Kind] & { focus: 'stay' | 'leave' }

const pending = new Map<string, unknown>()
const changes = new ListenerSet<void>((err) => reportError(err))

/** The key is the kind and the task's id. The request waits until a pane takes it, or a newer one its place. */
export function requestInPane<Kind extends keyof PaneRequests>(key: PaneKey<Kind>, request: PaneRequest<Kind>): void {
  pending.set(key, request)
  changes.call()
}

/** Brings to the front what waits for the person in a session that is about to be shown. */
export function requestWaiting(
  { sessionId, requestId, approvalId }: { sessionId: string; requestId?: string; approvalId?: string },
  focus: 'stay' | 'leave',
): void {
  if (requestId) requestInPane<'request'>(`request:${sessionId}`, { requestId, focus })
  if (approvalId) requestInPane<'approval'>(`approval:${sessionId}`, { approvalId, focus })
}

/** Nobody will take it any more. */
export function settlePaneRequest(key: PaneKey<keyof PaneRequests>): void {
  if (pending.delete(key)) changes.call()
}

/** A handler that answers false is not ready yet, and is asked again when `deps` change. */
export function usePendingPaneRequest<Kind extends keyof PaneRequests>(
  key: PaneKey<Kind>,
  deps: DependencyList,
  handler: (request: PaneRequest<Kind>) => boolean | void,
): void {
  const request = useSyncExternalStore(changes.add, () => pending.get(key)) as PaneRequest<Kind> | undefined
  const view = use(KeptViewContext)
  const take = useEffectEvent(() => {
    if (!request || pending.get(key) !== request || handler(request) === false) return
    if (pending.get(key) === request) pending.delete(key)
    changes.call()
  })
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- the caller says when it may have become ready
  useEffect(() => whileShown(view, () => take()), [view, key, request, ...deps])
}
