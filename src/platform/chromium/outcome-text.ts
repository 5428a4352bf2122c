import { createCloneText } from '#bridge/clone-text.ts'

/** Whether the handler of a message succeeded, and its answer or its error. */
export type Outcome = [succeeded: boolean, value: unknown]

export const cloneText = createCloneText()

const written = new WeakMap<object, string>()

/** Writes an answer that will be given as it is now: whoever asks then waits no longer for the writing. */
export function writeAhead(answer: object): void {
  written.set(answer, cloneText.write(answer))
}

/** An answer that cannot be copied is a failure of its handler, and the page hears of it. */
export function writeOutcome([succeeded, value]: Outcome, replyTo?: number): string {
  const text = typeof value === 'object' && value !== null ? written.get(value) : undefined
  if (text !== undefined && replyTo !== undefined) return `["reply",${replyTo},${succeeded},${text}]`
  const write = (outcome: Outcome) => cloneText.write(replyTo === undefined ? outcome : ['reply', replyTo, ...outcome])
  try {
    return write([succeeded, value])
  } catch (err) {
    return write([false, err])
  }
}
