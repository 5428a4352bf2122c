/*
 * Texts of the Ask Orvane chat: its prompt, the handling of several chats, and the ways to dock
 * it, close it or go on as a task.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The prefix `askOrvane.` is shared with `agentRequests`, whose keys go on with `ui.`. In the flat
 * table of `mergeFamilies` the later of two equal keys wins silently, so a new key must differ
 * from those, too. `gone` states that a chat no longer exists, while `unknown` leaves that open.
 */
export const askOrvane = {
  'askOrvane.archiveChat': 'Archive chat',
  'askOrvane.archived': '“{title}” is archived.',
  'askOrvane.autoHide': 'Close on a click outside',
  'askOrvane.chat': 'Chat',
  'askOrvane.chats': 'Chats: {title}',
  'askOrvane.close': 'Close Ask Orvane',
  'askOrvane.dock': 'Dock beside the page',
  'askOrvane.gone': 'This chat no longer exists.',
  'askOrvane.lead': 'Ask about what is on screen, or have Orvane do it for you.',
  'askOrvane.lookAgain': 'Look again',
  'askOrvane.newChat': 'New chat',
  'askOrvane.newTerminal': 'New terminal',
  'askOrvane.placeholder': 'Ask Orvane…',
  'askOrvane.prompt': 'Question for Orvane',
  'askOrvane.restoreChat': 'Restore chat',
  'askOrvane.send': 'Ask',
  'askOrvane.spinOut': 'Continue as a task',
  'askOrvane.terminal': 'Terminal',
  'askOrvane.title': 'Ask Orvane',
  'askOrvane.unknown': 'Orvane could not find out whether this chat still exists.',
} as const satisfies MessageCatalog
