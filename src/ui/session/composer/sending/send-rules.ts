import { isCodedError } from '#common/server/coded-error.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { findWrittenBehind } from '#ui/foundation/drafts/merge-texts.ts'
import type { QueuedPrompt, SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import type { DraftContent } from '../drafts/session-drafts.ts'
import { isPromptInStream } from './sent-prompts.ts'

/**
 * What became of a failed send. `landed`: the back end has the prompt, and only the answer was lost. `rejected`: it
 * doesn't have it. `unconfirmed`: nobody knows.
 */
export type FailedSendOutcome = 'landed' | 'rejected' | 'unconfirmed'

export function classifyFailedSend(
  error: unknown,
  stream: SessionStreamState | undefined,
  promptId: string,
): FailedSendOutcome {
  if (stream && isPromptInStream(stream, promptId)) return 'landed'
  // Only a coded error is a refusal. Anything else may have gone wrong after the back end had taken the prompt.
  return isCodedError(error) ? 'rejected' : 'unconfirmed'
}

/** Whether the same request can be sent again. The back end carries it out only once, by its id. */
export const isRetryableCallError = (error: unknown): boolean => error instanceof ConnectionLostError

export async function retryOnce<Answer>(call: () => Promise<Answer>): Promise<Answer> {
  try {
    return await call()
  } catch (err) {
    if (!isRetryableCallError(err)) throw err
    return call()
  }
}

/** Whether an interruption has something to send: a prompt, attachments, or queued prompts that it brings forward. */
export const mayInterruptWith = (prompt: string, attachmentCount: number, queuedCount: number): boolean =>
  prompt.trim() !== '' || attachmentCount > 0 || queuedCount > 0

/**
 * The queued prompts to list above the composer. Those of other sessions and of Orvane itself show only in the
 * transcript, except when they could not be sent: such a prompt holds up the queue until the person decides.
 */
export const listWaiting = (queued: readonly QueuedPrompt[]): QueuedPrompt[] =>
  queued.filter(({ origin, held }) => !origin || held)

/** What remains in the composer when a prompt has been sent: only what was added meanwhile. */
export function withoutSent(draft: DraftContent, text: string, attachmentIds: readonly string[]): DraftContent {
  return {
    text: findWrittenBehind(draft.text, text) ?? draft.text,
    attachments: draft.attachments.filter(({ id }) => !attachmentIds.includes(id)),
  }
}

/**
 * Applies what was typed since a merge to the merged text. `before` is the text that went into the merge, and `now` is
 * the current one.
 */
export function keepWrittenSince(merged: string, before: string, now: string): string {
  if (now === before) return merged
  if (merged.endsWith(before)) return merged.slice(0, merged.length - before.length) + now
  return `${merged.trimEnd()}\n\n${now}`
}
