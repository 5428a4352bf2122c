/*
 * Texts of the question before quitting, which tell what is at stake: unfinished sessions,
 * terminals that run a program, and windows with unsaved changes.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The messages hold both plural forms under one key, but the sentences after them are split into
 * keys ending in One and Other. Whoever builds the dialog picks these by the same number: 1
 * session takes detailOne, 3 take detailOther. For sessions, detail says that agents stay and end
 * says that quitting ends them, so the two exclude each other.
 */
export const quit = {
  'quit.title': 'Quit {appName}?',
  'quit.confirm': 'Quit {appName}',
  'quit.activeSessions.message': {
    one: '{count} session isn’t finished.',
    other: '{count} sessions aren’t finished.',
  },
  'quit.activeSessions.detailOne': 'Its agent stays in the background, at work or waiting for you.',
  'quit.activeSessions.detailOther': 'Their agents stay in the background, at work or waiting for you.',
  'quit.activeSessions.endOne': 'Quitting ends it.',
  'quit.activeSessions.endOther': 'Quitting ends them.',
  'quit.busyTerminals.message': {
    one: '{count} terminal is still running a program.',
    other: '{count} terminals are still running a program.',
  },
  'quit.busyTerminals.detailOne': 'Quitting ends its program.',
  'quit.busyTerminals.detailOther': 'Quitting ends their programs.',
  'quit.unsavedWindows.message': {
    one: '{count} window has unsaved changes.',
    other: '{count} windows have unsaved changes.',
  },
  'quit.unsavedWindows.detailOne': 'Quitting discards them.',
  'quit.unsavedWindows.detailOther': 'Quitting discards the changes in all of them.',
} as const satisfies MessageCatalog
