import type { MessageCatalog } from '../catalog.ts'

/** Agents that run as their own program in a terminal, and the prompts that are typed into it. */
export const terminalMode = {
  // What became of a prompt
  'chat.terminalMode.notice.causePromptTooLong': 'It is too long to be typed into {name}.',
  'chat.terminalMode.notice.causeVersionUnreadable':
    'The version of {name} can’t be read, so nobody knows whether it takes prompts.',
  'chat.terminalMode.notice.checkTerminal': 'Check the terminal.',
  'chat.terminalMode.notice.heldDetail': 'A message from {sender} waits.',
  'chat.terminalMode.notice.heldDetailMore': {
    one: 'A message from {sender} and {count} more wait.',
    other: 'A message from {sender} and {count} more wait.',
  },
  'chat.terminalMode.notice.heldTitle': 'There is text on the terminal’s input line.',
  'chat.terminalMode.notice.messageNotSent': 'Your message was not sent.',
  'chat.terminalMode.notice.promptNotSent': 'The prompt has not been sent to {name}.',
  'chat.terminalMode.notice.promptStaged': 'The prompt waits until {name} is ready for it.',
  'chat.terminalMode.notice.reason.overrideBlocked': 'Your organization doesn’t allow one of its options.',
  'chat.terminalMode.notice.reason.pasteRejected': 'The program did not take the text.',
  'chat.terminalMode.notice.reason.sendCancelled': 'It was cancelled on the way.',
  'chat.terminalMode.notice.reason.stagedWaiting': 'An earlier prompt still waits to be sent.',
  'chat.terminalMode.notice.unconfirmed': 'Nobody knows whether {name} has got the prompt.',

  // What a person can do about it
  'chat.terminalMode.delivery.copied': 'Prompt copied to the clipboard.',
  'chat.terminalMode.delivery.copy': 'Copy text',
  'chat.terminalMode.delivery.discard': 'Discard',
  'chat.terminalMode.delivery.discardFailed': 'Unable to discard the prompt',
  'chat.terminalMode.delivery.discardTip': 'The text of the prompt goes for good.',
  'chat.terminalMode.delivery.discardTitle': 'Discard this prompt?',
  'chat.terminalMode.delivery.label': 'Prompt on its way',
  'chat.terminalMode.delivery.loadFailed': 'Unable to take the prompt back',
  'chat.terminalMode.delivery.notSentNow': 'The prompt could not be sent now. Check the terminal.',
  'chat.terminalMode.delivery.putBack': 'Put back',
  'chat.terminalMode.delivery.sendNow': 'Send now',
  'chat.terminalMode.delivery.startFailed': 'Unable to start another session',
  'chat.terminalMode.delivery.startNew': 'Send in new session',
  'chat.terminalMode.delivery.takeBack': 'Take back',
  'chat.terminalMode.delivery.tooMany': 'Too many earlier prompts wait for you. Put them back or discard them first.',
  'chat.terminalMode.recovery.commentsNotCarried': 'The comments stay with the old session',

  // The place to write
  'chat.terminalMode.composer.hide': 'Write in the terminal',
  'chat.terminalMode.composer.show': 'Write a prompt',
  'chat.terminalMode.attachFailed': 'Unable to attach {name}',
  'chat.terminalMode.attachRefused': 'The program takes no files now. Check the terminal.',
  'chat.terminalMode.dictation.clearUnsupported': 'Only a person can clear the program’s input line',
  'chat.terminalMode.dictation.label': 'Dictation',
  'chat.terminalMode.dictation.listening': 'Listening…',

  // While a program starts
  'chat.terminalMode.start.restarting': 'Restarting {name}…',
  'chat.terminalMode.start.resuming': 'Resuming {name}…',
  'chat.terminalMode.start.starting': 'Starting {name}…',
  'chat.terminalMode.start.switching': 'Switching the account of {name}…',

  // Around the view
  'chat.collapsed.reply': 'Reply',
  'chat.readAloud.continuous': 'Read replies aloud',
  'chat.readAloud.continuousHint': 'Each new reply of this session is read as it comes.',
  'hookHealth.session.failed': 'The hooks of {agent} could not be repaired. Restart the session, or update {agent}.',
  'hookHealth.session.label': 'No signals',
  'hookHealth.session.repaired': 'The hooks are in place again. {agent} uses them from its next start on.',
  'hookHealth.session.silent':
    '{agent} doesn’t tell Orvane what it does, so its state may be shown late. Its hooks can be repaired.',
  'hookHealth.session.silentViewer':
    '{agent} doesn’t tell Orvane what it does, so its state may be shown late. Repair its hooks on the computer where it runs.',
  'hookHealth.session.title': 'No signals from {agent}',
  'hookHealth.toast.action': 'Repair hooks',
  'hookHealth.toast.failed': 'The hooks could not be repaired.',
  'hookHealth.toast.message': 'What is shown of their work may be late until their hooks are repaired.',
  'hookHealth.toast.repaired': 'The hooks are in place again, and used from the next start on.',
  'programStatus.tip.hidden': { one: '{count} more', other: '{count} more' },
  'programStatus.tip.progress': '{percent} done',
} as const satisfies MessageCatalog
