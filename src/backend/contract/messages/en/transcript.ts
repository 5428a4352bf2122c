import type { MessageCatalog } from '../catalog.ts'

/** What stands in and around the rows of a conversation. */
export const transcript = {
  'aiElements.reasoning.label': 'Reasoning',
  'aiElements.reasoning.thinking': 'Thinking...',
  'aiElements.reasoning.thoughtFor': 'Thought for {seconds}s',
  'chat.accountMoved.between': 'The usage limit was reached at {time}, so the session moved from {from} to {to}.',
  'chat.accountMoved.byUser': 'The session moved from {from} to {to}.',
  'chat.accountMoved.unnamed': 'The usage limit was reached at {time}, so the session moved to another account.',
  'chat.earlier.error': 'Unable to load earlier messages.',
  'chat.earlier.loaded': 'Earlier messages loaded',
  'chat.earlier.loading': 'Loading earlier messages',
  'chat.earlier.retry': 'Try again',
  'chat.earlier.show': 'Show earlier messages',
  'chat.earlier.tooltip': 'Load the messages before these',
  'chat.image.numbered': 'Image {index} of {count}',
  'chat.image.single': 'Image',
  'chat.message.copied': 'Copied',
  'chat.message.copy': 'Copy',
  'chat.planEntries.progress': 'Plan: {done} of {count} done',
  'chat.scrollToBottom': 'Scroll to bottom',
  'chat.thought.label': 'Thought',
  'chat.transcript.label': 'Conversation',
  'fileLink.defaultAppClickHint': 'and click to open in the default app',
  'fileLink.editorClickHint': 'and click to open in your editor',
  'fileLink.openFailed': 'Unable to open the file.',
  'fileLink.openNamed': 'Open {name}',
} as const satisfies MessageCatalog
