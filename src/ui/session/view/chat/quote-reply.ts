import { messageText } from '#ui/session/transcript/rows/messages/message-text.ts'
import type { AssistantEntry } from '#ui/session/transcript/stream/entries.ts'

/** A prompt that begins with what the agent has said, followed by what the person had written. */
export function quoteReply(reply: AssistantEntry, written: string): string {
  const quote = (messageText(reply) ?? '')
    .trim()
    .split('\n')
    .map((line) => `> ${line}`.trimEnd())
    .join('\n')
  return `${quote}\n\n${written}`
}
