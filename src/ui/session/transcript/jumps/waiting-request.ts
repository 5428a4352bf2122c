import { useEffect, useRef, type RefObject } from 'react'
import { usePendingPaneRequest } from '#ui/foundation/routes/pane-requests.ts'
import { revealInTranscript } from '../find/reveal.ts'
import { requestAttribute } from '../requests/request-attribute.ts'
import { useScrollControls } from '../rows/scroll-controls.ts'
import type { TranscriptRows } from '../rows/transcript-rows.ts'

interface WaitingRequestOptions {
  root: RefObject<HTMLElement | null>
  rows: TranscriptRows
  /** Null while the newest part of the conversation is shown, which has what waits. */
  leaveHistory: (() => void) | null
}

/** Scrolls to a question or permission that the person was led to, by a notification for example. */
export function useWaitingRequest(sessionId: string, { root, rows, leaveHistory }: WaitingRequestOptions): void {
  const controls = useScrollControls()
  const latestRows = useRef(rows)
  const stop = useRef(() => {})
  /** What was answered meanwhile never comes, and must not end the reading of older history again and again. */
  const leftFor = useRef<string>(undefined)
  useEffect(() => {
    latestRows.current = rows
  })
  useEffect(() => () => stop.current(), [])

  usePendingPaneRequest<'request'>(`request:${sessionId}`, [rows], ({ requestId }) => {
    if (findRowOfRequest(rows, requestId) === -1) {
      if (leaveHistory && leftFor.current !== requestId) {
        leftFor.current = requestId
        leaveHistory()
      }
      return false
    }
    stop.current()
    stop.current = revealInTranscript(controls, {
      readIndex: () => findRowOfRequest(latestRows.current, requestId),
      find() {
        const card = root.current?.querySelector(`[${requestAttribute}="${CSS.escape(requestId)}"]`)
        if (!card) return null
        const place = document.createRange()
        place.selectNodeContents(card)
        return place
      },
    })
    return true
  })
}

/** The row in which a request waits for its answer; -1 when none does. */
export function findRowOfRequest({ entries, permissions }: TranscriptRows, requestId: string): number {
  const asks = (request: { requestId: string; resolved: boolean }) =>
    request.requestId === requestId && !request.resolved
  const { pendingByToolCallId, subagentPermissionsByParent } = permissions
  const holdsRequest = (toolCallId: string) => {
    const own = pendingByToolCallId.get(toolCallId)
    return (own && asks(own)) || subagentPermissionsByParent.get(toolCallId)?.some(asks) === true
  }
  return entries.findIndex((entry) => {
    switch (entry.type) {
      case 'permission_request':
      case 'elicitation_request':
        return asks(entry)
      case 'tool_call':
        return holdsRequest(entry.toolCallId)
      case 'tool_cluster':
        return entry.calls.some(({ toolCallId }) => holdsRequest(toolCallId))
      default:
        return false
    }
  })
}
