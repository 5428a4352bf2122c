/*
 * Answers the main process on behalf of a page that may not be listening yet. Each kind of request
 * goes through `relay`, which counts the page's listeners and reports whether there were any when
 * a request arrived. Unheard close, health and prompt requests get a negative or empty answer at
 * once, while an unheard target is held for a while.
 */
import {
  targetHoldMs,
  windowEvents,
  type HealthRequest,
  type HostWindow,
  type ShownTarget,
} from '#contract/desktop-channels/host-bridge.ts'
import type { HostPromptRequest, HostPrompts } from '#contract/desktop-channels/page-prompts.ts'
import type { BridgeSide } from '../page-channels.ts'

/** Hands requests of the main process to the page's listeners. `onArrival` learns whether there were any. */
function relay<Request>(bridge: BridgeSide, channel: string, onArrival: (request: Request, isHeard: boolean) => void) {
  // The listener below is added before any of the page's, so it sees the count as it stood when
  // the request came in.
  let listeners = 0
  bridge.on(channel, (request) => onArrival(request as Request, listeners > 0))
  return (listener: (request: Request) => void) => {
    const stop = bridge.on(channel, (request) => listener(request as Request))
    listeners++
    return () => {
      stop()
      listeners--
    }
  }
}

/** What the main process asks of a page. It never waits for one whose interface is not there. */
export function answerWindowRequests(bridge: BridgeSide): HostWindow {
  let held: { target: ShownTarget; until: number } | undefined
  const onShowTarget = relay<ShownTarget>(bridge, windowEvents.showTarget, (target, isHeard) => {
    // Only the newest target is kept, and one that was heard clears an older one.
    held = isHeard ? undefined : { target, until: Date.now() + targetHoldMs }
  })

  return {
    onShowTarget(listener) {
      const waiting = held
      // Cleared first, so a second listener doesn't get the same target again.
      held = undefined
      // The microtask lets the caller receive its stop function before the listener runs.
      if (waiting && Date.now() <= waiting.until) queueMicrotask(() => listener(waiting.target))
      return onShowTarget(listener)
    },
    onCloseRequest: relay<{ requestId: number }>(bridge, windowEvents.closeRequest, ({ requestId }, isHeard) => {
      if (!isHeard) bridge.send(windowEvents.closeAnswer, requestId, null)
    }),
    answerCloseRequest: (requestId, close) => bridge.send(windowEvents.closeAnswer, requestId, close),
    onHealthRequest: relay<HealthRequest>(bridge, windowEvents.healthRequest, ({ nonce }, isHeard) => {
      if (!isHeard) bridge.send(windowEvents.healthAnswer, { nonce, healthy: false })
    }),
    answerHealthRequest: (answer) => bridge.send(windowEvents.healthAnswer, answer),
  }
}

export const createHostPrompts = (bridge: BridgeSide): HostPrompts => ({
  onRequest: relay<HostPromptRequest>(bridge, windowEvents.promptRequest, ({ id }, isHeard) => {
    if (!isHeard) bridge.send(windowEvents.promptAck, id, false)
  }),
  acknowledge: (id, accepted) => bridge.send(windowEvents.promptAck, id, accepted),
  onDismiss: (listener) => bridge.on(windowEvents.promptDismiss, (id) => listener(String(id))),
  respond: (id, index) => bridge.send(windowEvents.promptAnswer, id, index),
})
