import { isTextBlock } from '../content/assistant-content.ts'
import type { MessageEntry } from './message-footer.tsx'

/** The text of a message; null when it has none. */
export function messageText(message: MessageEntry): string | null {
  const text =
    message.type === 'user'
      ? message.content
      : message.content
          .filter(isTextBlock)
          .map(({ text }) => text)
          .join('')
  return text.trim() === '' ? null : text
}
