import type { MessageCatalog } from '../catalog.ts'

/** What is asked about one session before it is renamed, copied or deleted. */
export const sessionDialogs = {
  'session.copyDialog.copied': 'The conversation is copied',
  'session.copyDialog.copy': 'Copy',
  'session.copyDialog.empty': 'Nothing has been said in this session yet.',
  'session.copyDialog.failed': 'Unable to copy. Allow this page to use the clipboard and try again.',
  'session.copyDialog.help': 'Copies what you and the agent have written, as Markdown.',
  'session.copyDialog.readFailed': 'Unable to read the conversation: {reason}',
  'session.copyDialog.title': 'Copy “{name}”',
  'session.copyDialog.withSteps': 'Include what the agent did',
  'session.copyDialog.you': 'You',
  'session.deleteConfirm.titleNamed': 'Delete “{name}”?',
  'session.renameDialog.empty': 'Enter a name.',
  'session.renameDialog.name': 'Name',
  'session.renameDialog.title': 'Rename session',
  'session.renameFailed': 'Unable to rename the session',
} as const satisfies MessageCatalog
