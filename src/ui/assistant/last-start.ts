import { recordOf, textOf, textsOf } from '#common/json/read.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** The chat that the person has asked for last, until it is there. */
interface ChatStart {
  /** The key of the start. The same prompt, sent again after a failure or a reload, asks for the same chat. */
  key: string
  sessionId: string
  initialPromptId: string
  /** What stood in the composer. */
  written: string
  attachmentIds: readonly string[]
}

function parseStart(stored: unknown): ChatStart {
  const { key, sessionId, initialPromptId, written, attachmentIds } = recordOf(stored) ?? {}
  return {
    key: textOf(key) ?? '',
    sessionId: textOf(sessionId) ?? '',
    initialPromptId: textOf(initialPromptId) ?? '',
    written: textOf(written) ?? '',
    attachmentIds: textsOf(attachmentIds),
  }
}

export const lastStart = createStoredValue('askOrvaneStart', parseStart)

export const forgetStart = (sessionId: string): void =>
  lastStart.update((start) => (start.sessionId === sessionId ? parseStart(null) : start))
