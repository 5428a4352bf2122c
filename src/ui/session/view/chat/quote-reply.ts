import { messageText } from '#ui/session/transcript/rows/messages/message-text.ts'
import type { AssistantEntry } from '#ui/session/transcript/stream/entries.ts'

/** Makes a prompt that quotes a reply, followed by the text that the person had typed. */
export function quoteReply(reply: AssistantEntry, written: string): string {
  return `${quoteLines(messageText(reply) ?? '')}\n\n${written}`
}

/** Adds a quoted passage after the text that the person has typed. */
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
