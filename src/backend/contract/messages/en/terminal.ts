/*
 * Texts around a terminal, from opening and reconnecting to failures to start, stop or close it.
 * Most are fixed sentences, and the rest take a file name, a number of files or the name of a
 * modifier key. Where a failure has a known cause, the text gives the cause and mostly what the
 * person can do about it.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The inputDropped texts differ in what became of the typed text. With notSent, stale and
 * backpressure some of it surely didn't arrive, but with deliveryUnknown it may have, so that text
 * asks for a look first: typing it again blindly could run a command twice. In openWith the plus
 * sign is part of the text, so {mod} takes the bare key name: "Ctrl" gives "Ctrl+click to open".
 */
export const terminal = {
  'terminal.label': 'Terminal',
  'terminal.loading': 'Opening the terminal…',
  'terminal.reconnecting': 'Reconnecting. The program goes on meanwhile.',
  'terminal.inputUnsure': 'Waiting for the terminal to take what you typed…',
  'terminal.attachFailed.title': 'The terminal can’t be shown',
  'terminal.attachFailed.retry': 'Try again',
  'terminal.passive.title': 'Sized for another window',
  'terminal.passive.take': 'Use it here',
  'terminal.truncated': 'Older output is no longer kept, so the beginning is missing.',

  'terminal.inputDropped.notSent': 'What you typed last didn’t reach the terminal.',
  'terminal.inputDropped.deliveryUnknown':
    'The connection broke while you typed. Check what has arrived before you type it again.',
  'terminal.inputDropped.stale':
    'The terminal has changed while it was out of reach. What you typed meanwhile was left out.',
  'terminal.inputDropped.backpressure': 'The terminal can’t take so much text at once. The rest was left out.',

  'terminal.keys.region': 'Keys for the terminal',
  'terminal.keys.show': 'Show more keys',
  'terminal.keys.hide': 'Hide these keys',
  'terminal.keys.escape': 'Escape',
  'terminal.keys.tab': 'Tab',
  'terminal.keys.control': 'Ctrl',
  'terminal.keys.left': 'Left arrow',
  'terminal.keys.right': 'Right arrow',
  'terminal.keys.up': 'Up arrow',
  'terminal.keys.down': 'Down arrow',

  'terminal.upload.file': 'Uploading {name}…',
  'terminal.upload.files': { one: 'Uploading {count} file…', other: 'Uploading {count} files…' },

  'terminal.link.open': 'Click to open',
  'terminal.link.openWith': '{mod}+click to open',
  'terminal.plainClickTip.title': 'Open links with a plain click?',
  'terminal.plainClickTip.message': 'You hold {mod} to follow links in terminals. A plain click can do it too.',
  'terminal.plainClickTip.turnOn': 'Turn on',
  'terminal.plainClickTip.showSetting': 'Show the setting',

  'terminal.closeFailed': 'The terminal didn’t close',
  'terminal.stopFailed': 'The command didn’t stop',
  'terminal.startFailed.title': 'The terminal didn’t start',
  'terminal.startFailed.commandTitle': 'The command didn’t start',
  'terminal.startFailed.diskFull': 'The disk is full. Free some space and try again.',
  'terminal.startFailed.blocked':
    'The system kept a program of Orvane from running. Allow it in your security software and try again.',
  'terminal.startFailed.notExecutable':
    'A program of Orvane can’t run where it lies. Its folder may forbid programs, or be on a disk that does.',
  'terminal.startFailed.retry': 'Try again',
} as const satisfies MessageCatalog
