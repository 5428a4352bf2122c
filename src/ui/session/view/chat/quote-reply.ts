import { messageText } from '#ui/session/transcript/rows/messages/message-text.ts'
import type { AssistantEntry } from '#ui/session/transcript/stream/entries.ts'

/** A prompt that begins with what the agent has said, followed by what the person had written. */
export function quoteReply(reply: AssistantEntry, written: string): string {
  return `${quoteLines(messageText(reply) ?? '')}\n\n${written}`
}

/** What the person has written, followed by a passage that they go on from. */
export function quotePassage(passage: string, written: string): string {
  const before = written.trimEnd()
  return `${before && `${before}\n\n`}${quoteLines(passage)}\n\n`
}

const quoteLines = (text: string) =>
  text
    .trim()
    .split('\n')
    .map((line) => `> ${line}`.trimEnd())
    .join('\n')
