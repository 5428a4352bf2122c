import { isCodedError } from '#common/server/coded-error.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { findWrittenBehind } from '#ui/foundation/drafts/merge-texts.ts'
import type { QueuedPrompt, SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import type { DraftContent } from '../drafts/session-drafts.ts'
import { isPromptInStream } from './sent-prompts.ts'

/** `landed`: only the answer was lost. `rejected`: the back end has not taken the prompt. Else nobody knows. */
export type FailedSendOutcome = 'landed' | 'rejected' | 'unconfirmed'

export function classifyFailedSend(
  error: unknown,
  stream: SessionStreamState | undefined,
  promptId: string,
): FailedSendOutcome {
  if (stream && isPromptInStream(stream, promptId)) return 'landed'
  // Whatever else went wrong may have done so after the prompt was taken.
  return isCodedError(error) ? 'rejected' : 'unconfirmed'
}

/** Asked again in the same words, the back end does the same thing only once. */
export const isRetryableCallError = (error: unknown): boolean => error instanceof ConnectionLostError

export async function retryOnce<Answer>(call: () => Promise<Answer>): Promise<Answer> {
  try {
    return await call()
  } catch (err) {
    if (!isRetryableCallError(err)) throw err
    return call()
  }
}

/** Without words of its own, an interruption brings the queued prompts forward. */
export const mayInterruptWith = (prompt: string, attachmentCount: number, queuedCount: number): boolean =>
  prompt.trim() !== '' || attachmentCount > 0 || queuedCount > 0

/**
 * What other sessions and Orvane itself have written shows in the transcript once it is sent. One that could not be sent
 * holds up the whole queue, though, until the person decides.
 */
export const listWaiting = (queued: readonly QueuedPrompt[]): QueuedPrompt[] =>
  queued.filter(({ origin, held }) => !origin || held)

/** What stays in the composer when a prompt has left it: nothing, or what was added meanwhile. */
export function withoutSent(draft: DraftContent, text: string, attachmentIds: readonly string[]): DraftContent {
  return {
    text: findWrittenBehind(draft.text, text) ?? draft.text,
    attachments: draft.attachments.filter(({ id }) => !attachmentIds.includes(id)),
  }
}

/** Puts what was written since a text was merged in place of what it was merged from. */
export function keepWrittenSince(merged: string, before: string, now: string): string {
  if (now === before) return merged
  if (merged.endsWith(before)) return merged.slice(0, merged.length - before.length) + now
  return `${merged.trimEnd()}\n\n${now}`
}
