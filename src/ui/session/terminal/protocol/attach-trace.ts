/*
 * Wraps an attach call in trace events: a start, then a reply or an error, which share an
 * `attachId` and carry the rounded milliseconds since the start. The result or the error is passed
 * on unchanged to the caller.
 */
import type { TerminalAttachRequest, TerminalAttachResult } from '#common/terminal/views.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'

/** Reports the stages until a terminal shows its first output, to find out what makes it slow. */
export type TerminalTrace = (stage: string, fields?: Record<string, unknown>) => void

export type AttachReason = 'hydrate' | 'catch-up'

/**
 * Shared by all attaches of the page, so the events of overlapping ones can be told apart.
 */
let lastAttachId = 0

export async function traceTerminalAttach(
  trace: TerminalTrace,
  { request, reason, visible }: { request: TerminalAttachRequest; reason: AttachReason; visible: boolean },
  attach: () => Promise<TerminalAttachResult>,
): Promise<TerminalAttachResult> {
  const attachId = ++lastAttachId
  const startedAt = performance.now()
  const elapsed = () => Math.round(performance.now() - startedAt)
  // The cursor and the resume token are reported only as present or absent.
  trace('attach-start', {
    attachId,
    reason,
    cursor: request.afterSeq !== undefined,
    resume: request.resumeToken !== undefined,
    claim: request.claim ? (request.claim.ifVacant ? 'if-vacant' : 'take') : 'none',
    visible,
  })
  try {
    const attachment = await attach()
    const { replay, claim, binding } = attachment
    // Of the replayed output only the length is traced, not the text.
    trace('attach-reply', {
      attachId,
      requestMs: elapsed(),
      reset: replay.reset,
      tail: replay.tail === true,
      truncated: replay.truncated,
      replayUnits: replay.data.length,
      claim: claim?.status ?? 'none',
      orderedActions: binding.capabilities.orderedActions,
    })
    return attachment
  } catch (err) {
    trace('attach-error', { attachId, requestMs: elapsed(), code: errorCodeOf(err) ?? 'untyped' })
    throw err
  }
}
