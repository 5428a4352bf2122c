/*
 * Pairs what a page asks of terminals with the replies that come back. Attach requests go out with
 * a request id from a correlator, and actions go through an acknowledgement tracker; receive hands
 * each incoming message to the one that it concerns. Once interrupted is called, everything still
 * pending in both is rejected, so callers are not left waiting on a lost line.
 */
import { isRecord } from '#common/json/read.ts'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalAttachRequest, TerminalAttachResult, TerminalViewBinding } from '#common/terminal/views.ts'
import type { AckRange } from '#contract/desktop-channels/ack-batcher.ts'
import { logFailure } from '../diagnostics/page-log.ts'
import { ListenerSet } from './event-hub.ts'
import { createActionAckTracker, createReplyCorrelator } from './terminal-replies.ts'

interface TerminalViewContext {
  attached(attachment: TerminalAttachResult): void
}

/** How this page's road carries what terminals need beside the requests of the contract. Throws when it is closed. */
export interface TerminalRoad {
  attach(message: { requestId: string; terminalId: string; request: TerminalAttachRequest }): void
  act(action: TerminalActionRequest): void
  closeView(view: TerminalViewBinding): Promise<unknown>
}

export function createTerminalTraffic(road: TerminalRoad) {
  const attachments = createReplyCorrelator<TerminalViewContext>()
  const actions = createActionAckTracker()
  const withheld = new ListenerSet<string>()

  return {
    attachTerminalView: (terminalId: string, request: TerminalAttachRequest, context?: TerminalViewContext) =>
      attachments.request((requestId) => road.attach({ requestId, terminalId, request }), isAttachment, {
        // The context is an object even if the caller gave none, so a missing context in receive
        // can't be confused with a caller who passed nothing.
        attached: (attachment) => context?.attached(attachment),
      }),
    sendTerminalAction: (action: TerminalActionRequest): Promise<TerminalActionReceipt> =>
      actions.track(action, () => road.act(action)),
    onTerminalOutputWithheld: withheld.add,
    // Anything but an array counts as no ranges, and entries are judged singly: of [['p', 1, 3],
    // ['p', null, 4]] the first still counts.
    acknowledged: (ranges: unknown) => actions.acknowledged(Array.isArray(ranges) ? ranges.filter(isAckRange) : []),
    /** Takes the replies among what the back end sends. */
    receive(type: string, data: unknown): void {
      if (type === 'terminal.action.answer') actions.answered(data)
      if (type === 'terminal.delivery.notice' && isRecord(data)) withheld.call(String(data.terminalId))
      if (type !== 'terminal.attachView.result') return
      attachments.receive(data, (attachment, context) => {
        // The reply comes from outside, and both branches below need its binding and replay, so
        // another shape is dropped before either runs.
        if (!isAttachment(attachment)) return
        if (context) context.attached(attachment)
        // Nobody waits for the view any more, and nobody else would let go of it.
        else logFailure('closing a late terminal view', road.closeView(attachment.binding))
      })
    },
    interrupted(): void {
      attachments.rejectAll()
      actions.rejectAll()
    },
  }
}

const isAttachment = (value: unknown): value is TerminalAttachResult =>
  isRecord(value) && isRecord(value.binding) && isRecord(value.replay)

/**
 * Number.isFinite converts nothing, so '3', null and NaN are all refused as bounds.
 */
const isAckRange = (value: unknown): value is AckRange =>
  Array.isArray(value) && typeof value[0] === 'string' && Number.isFinite(value[1]) && Number.isFinite(value[2])
