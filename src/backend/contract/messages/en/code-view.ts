/*
 * Texts of a view of code in which unchanged lines can be left out and shown on request.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * `unchangedLines` needs a count, and `unreadLines` is worded to do without one. `copy.failed`
 * says that nothing was copied, so it does not fit a copy that took part of the file.
 */
export const codeView = {
  'codeView.commentOnLine': 'Comment on this line',
  'codeView.copy.clipboardFailed': "The text couldn't be copied",
  'codeView.copy.failed': "The rest of the file couldn't be read, so nothing was copied",
  'codeView.expandAll': 'Show all lines',
  'codeView.expandLine': 'Show the whole line',
  'codeView.noFinalLineBreak': 'No line break at the end of the file',
  'codeView.unchangedLines': { one: '{count} unchanged line', other: '{count} unchanged lines' },
  'codeView.unreadLines': 'Show unchanged lines',
} as const satisfies MessageCatalog
